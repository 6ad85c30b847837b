import { answerWithin } from '@/core/answerWithin'
import { onAnnounced } from '@/core/appBus'
import { bareJid, localPart } from '@/core/jid'
import { isNativeAndroid, nativePlugin } from '@/core/platform/nativeRuntime'
import { useSession } from '@/core/session/sessionStore'
import { useSettings } from '@/core/settings/settingsStore'
import {
  appCovered,
  nativeHideIncomingCall,
  nativeHideMessage,
  nativeIncomingMessage,
  takeOpenChat,
} from '@/settings/android/keepAlive'
import { changeLine, HIDDEN_FROM_VIEWERS, type NoticeLine } from '@/xmpp/notify/notificationTexts'
import { type AndroidNotice, isScreenShown, openNotifiedChat } from '@/xmpp/ports'

/* A phone's notifications of messages: one for each chat, with its last lines, while the app is in the background. */

interface Channel {
  id: string
  name: string
  description: string
  importance: number
  visibility: number
  vibration: boolean
}
interface NotificationsPlugin {
  checkPermissions(): Promise<{ display?: string }>
  requestPermissions(): Promise<{ display?: string }>
  deleteChannel(channel: { id: string }): Promise<unknown>
  createChannel(channel: Channel): Promise<unknown>
  addListener(event: string, listener: (tap: NotificationTap) => void): Promise<unknown>
  cancel(which: { notifications: { id: number }[] }): Promise<unknown>
  removeAllDeliveredNotifications(): Promise<unknown>
}
interface NotificationTap {
  notification?: { extra?: { peerJid?: unknown } }
}

const FORMER_CHANNELS = ['tremzorchat-messages', 'tremzorchat-messages-v2', 'tremzorchat-calls-v2']
const CHANNELS: Channel[] = [
  {
    id: 'tremzorchat-messages-v3',
    name: 'Сообщения',
    description: 'Новые сообщения в чатах',
    importance: 4,
    visibility: 1,
    vibration: true,
  },
  {
    id: 'tremzorchat-calls-v3',
    name: 'Звонки',
    description: 'Входящие звонки',
    importance: 5,
    visibility: 1,
    vibration: true,
  },
]
const RING_GAP_MS = 60_000
const KEPT_LINES = 6
const LONGEST_LINE = 80
const CALL_NOTIFICATION_ID = 990_001
const ANSWER_LIMIT_MS = 2500

interface ChatNotification {
  id: number
  lines: readonly NoticeLine[]
  /** When it last rang. */
  lastSoundAt: number
}
/** Of this account: the next one gets a map of its own. */
let chats = new Map<string, ChatNotification>()

const plugin = () => (isNativeAndroid() ? nativePlugin<NotificationsPlugin>('LocalNotifications') : undefined)

/** The same for a chat in every run: between 100000 and 899999. */
export function notificationIdFor(peer: string): number {
  let hash = 0
  for (let at = 0; at < peer.length; at++) hash = (Math.imul(hash, 31) + peer.charCodeAt(at)) | 0
  return 100_000 + (Math.abs(hash) % 800_000)
}

export const isAppInBackground = async (): Promise<boolean> =>
  document.visibilityState === 'hidden' || (await appCovered())

function openChat(peer: unknown): void {
  if (typeof peer !== 'string' || !peer.includes('@')) return
  if (useSession.getState().jid) return openNotifiedChat(peer)
  const stop = useSession.subscribe(({ jid }) => {
    if (!jid) return
    stop()
    openNotifiedChat(peer)
  })
}

/** The phone keeps the chat of a notification that was pressed while nobody listened. */
const openPressed = async () => openChat(await takeOpenChat())

/** Opens the chat of a pressed notification at once, be it the press that started the program. */
export async function followPresses(): Promise<void> {
  onAnnounced('tremzor-open-chat', openChat)
  document.addEventListener('visibilitychange', () => {
    if (document.visibilityState === 'visible') void openPressed()
  })
  await openPressed()
  await plugin()?.addListener('localNotificationActionPerformed', ({ notification }) =>
    openChat(notification?.extra?.peerJid),
  )
}

let started: Promise<boolean> | undefined

async function start(phone: NotificationsPlugin): Promise<boolean> {
  try {
    if ((await phone.requestPermissions()).display !== 'granted') return false
    for (const id of FORMER_CHANNELS) await phone.deleteChannel({ id }).catch(() => {})
    for (const channel of CHANNELS) await phone.createChannel(channel)
    document.addEventListener('visibilitychange', () => void clearWhenBack())
    return true
  } catch (error) {
    console.error('[localNotif] init failed', error)
    return false
  }
}

/** Asks once in a run. `granted`: the user has allowed them since. */
export function initLocalNotifications({ granted = false } = {}): Promise<boolean> {
  const phone = plugin()
  if (!phone) return Promise.resolve(false)
  if (granted) started = started?.then((ready) => ready || start(phone))
  started ??= start(phone)
  return started
}

/** Asks the phone, not the user. */
export const areNotificationsAllowed = (): Promise<boolean> =>
  answerWithin(ANSWER_LIMIT_MS, async () => (await plugin()?.checkPermissions())?.display === 'granted', false)

const cancel = (id: number) =>
  Promise.allSettled([plugin()?.cancel({ notifications: [{ id }] }), nativeHideMessage(id)])

async function show({ from, fromName }: AndroidNotice, { id, lines }: ChatNotification, ring: boolean): Promise<void> {
  const peer = bareJid(from)
  const [line = '', ...more] = lines.map(({ says }) => says)
  const short = line.length > LONGEST_LINE ? `${line.slice(0, LONGEST_LINE)}…` : line
  const body = more.length > 0 ? [line, ...more].join('\n') : short
  const words = isScreenShown() ? HIDDEN_FROM_VIEWERS : { title: fromName || localPart(peer), body }
  try {
    await nativeIncomingMessage({ id, ...words, peer, ring })
  } catch (error) {
    console.error('[localNotif] show failed', error)
  }
}

export async function notifyIncomingMessage(message: AndroidNotice): Promise<void> {
  if (!plugin() || !useSettings.getState().showNotifications) return
  const mine = chats
  await initLocalNotifications()
  if (!(await isAppInBackground()) || mine !== chats) return // another account by now
  const peer = bareJid(message.from)
  const known = chats.get(peer)
  const lines = [...(known?.lines ?? []), { id: message.id, says: message.body }].slice(-KEPT_LINES)
  const id = known?.id ?? notificationIdFor(peer)
  const now = Date.now()
  const ring = useSettings.getState().soundOnMessage && now - (known?.lastSoundAt ?? 0) >= RING_GAP_MS
  const notification = { id, lines, lastSoundAt: ring ? now : (known?.lastSoundAt ?? 0) }
  chats.set(peer, notification)
  await show(message, notification, ring)
}

/** One of its messages was corrected, or deleted: it has no text then. The others stay. */
export async function changeChatNotification(message: Required<AndroidNotice>): Promise<void> {
  const peer = bareJid(message.from)
  const known = chats.get(peer)
  if (!known?.lines.some(({ id }) => id === message.id)) return
  const changed = { ...known, lines: changeLine(known.lines, message.id, message.body) }
  if (changed.lines.length === 0) return clearChatNotification(peer)
  chats.set(peer, changed)
  if ((await isAppInBackground()) && chats.get(peer) === changed) await show(message, changed, false)
}

/** The chat is open: its notification goes, and its lines are read. */
export async function clearChatNotification(jid: string): Promise<void> {
  const peer = bareJid(jid)
  const known = chats.get(peer)
  chats.delete(peer)
  if (known) await cancel(known.id)
}

/** The app is in front again. Lines of chats that stay closed come back with the next message. */
async function clearWhenBack(): Promise<void> {
  if (document.visibilityState === 'hidden' || (await isAppInBackground())) return
  await plugin()
    ?.removeAllDeliveredNotifications()
    .catch(() => {})
  for (const { id } of chats.values()) void nativeHideMessage(id)
}

/** The next account mustn't read the texts of this one. */
export function forgetChatNotifications(): void {
  for (const { id } of chats.values()) void cancel(id)
  chats = new Map()
}

/** The call is over. The phone may have shown it by itself, before the program was there. */
export async function clearCallNotification(): Promise<void> {
  const id = CALL_NOTIFICATION_ID
  await Promise.allSettled([nativeHideIncomingCall(), plugin()?.cancel({ notifications: [{ id }] })])
}
