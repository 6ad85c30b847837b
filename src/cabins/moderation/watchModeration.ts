import { cabinModerationKey, cabinScreenState, onCabinScreenState } from '@/cabinmedia/state/cabinMediaState'
import { type DeviceSession, deviceSession } from '@/cabins/deviceSession'
import { spaceRequest } from '@/cabins/head/headRequests'
import { handleModerationHeadline } from '@/cabins/moderation/moderationDoor'
import { CABIN_MODERATION_NS, readModeration } from '@/cabins/moderation/moderationElement'
import { moderationIq, moderationRequestId, setVoiceMuteByHead } from '@/cabins/moderation/moderationRequests'
import {
  applyModerationState,
  beginModeration,
  cabinModerationState,
  endModeration,
  hadModeration,
  isRetired,
  setModeration,
} from '@/cabins/moderation/moderationState'
import { bareJid } from '@/core/jid'
import { log } from '@/core/log/logger'
import { NS } from '@/core/namespaces'
import { findContact } from '@/core/session/contactList'
import { contactOf } from '@/core/session/contactOf'
import { useSession } from '@/core/session/sessionStore'
import { type Element, xml } from '@/xmpp/client/createXmppClient'
import { mucServiceHost } from '@/xmpp/rooms/roomJid'

/** The one cabin whose moderation is followed. */
interface Watch {
  room: string
  account: string
  device: DeviceSession
  /** Who is there and with which program: when it changed, the state may be out of date. */
  fingerprint: string
  refresh?: Promise<void>
  /** A new one drops the answers to earlier questions. */
  round: object
  stop: () => void
}

let watch: Watch | undefined

const devicesIn = (room: string) => useSession.getState().mucOccupantResources[room]

function moderationFingerprint(room: string): string {
  const { mucJoined, mucNick, mucOccupants = [], mucOccupantJids = {}, callNicks = [] } = contactOf(room) ?? {}
  const occupants = mucOccupants.toSorted().map((nick) => [nick, mucOccupantJids[nick] ?? ''])
  const devices = Object.entries(devicesIn(room) ?? {}).toSorted(([a], [b]) => (a < b ? -1 : 1))
  return JSON.stringify([mucJoined, mucNick, occupants, callNicks.toSorted(), devices, cabinModerationKey(room)])
}

/** What is asked from now on counts, and nothing from before. */
function startRound(current: Watch): void {
  current.round = {}
  current.refresh = undefined
}

function setLoading(current: Watch): void {
  startRound(current)
  setModeration({ status: 'loading' })
}

const isOnline = () => useSession.getState().conn === 'online'

async function ask(current: Watch, isWanted: () => boolean): Promise<void> {
  const { room, account } = current
  const question = xml('query', { xmlns: NS.DISCO_INFO })
  const info = await moderationIq(xml('iq', { type: 'get', to: mucServiceHost(), id: moderationRequestId() }, question))
  if (!isWanted()) return
  const features = info.getChild('query', NS.DISCO_INFO)?.getChildren('feature')
  if (!features) throw new Error('Некорректный ответ сервера')
  if (!features.some(({ attrs }) => attrs.var === CABIN_MODERATION_NS)) {
    setModeration({ status: hadModeration(account, room) ? 'unavailable' : 'legacy', compatible: false })
    return
  }
  const answer = await moderationIq(spaceRequest(moderationRequestId(), { action: 'voice-state', room }))
  if (isWanted() && !adoptAnswer(current, answer)) throw new Error('Некорректный ответ модерации')
}

const adoptAnswer = ({ room, account }: Watch, answer: Element) =>
  applyModerationState(readModeration(answer.getChild('moderation', CABIN_MODERATION_NS), room, account), account, true)

/** Asks who may speak. Those who ask at the same time share one question. */
export function refreshCabinModeration(): Promise<void> {
  const current = watch
  if (!current || !isOnline() || !current.device.sameConnection()) return Promise.resolve()
  if (current.refresh) return current.refresh
  const { round, fingerprint } = current
  const isWanted = () => watch === current && current.round === round && current.device.sameConnection()
  const refresh = ask(current, isWanted)
    .catch((error: unknown) => {
      if (!isWanted()) return
      log.warn('room', 'moderation refresh failed', { error })
      setModeration({ status: 'unavailable' })
    })
    .finally(() => {
      if (!isWanted()) return
      current.refresh = undefined
      if (current.fingerprint !== fingerprint) void refreshCabinModeration()
    })
  current.refresh = refresh
  return refresh
}

function refreshIfChanged(current: Watch): void {
  const fingerprint = moderationFingerprint(current.room)
  if (fingerprint === current.fingerprint) return
  current.fingerprint = fingerprint
  void refreshCabinModeration()
}

/** Typing marks and texts change the contacts all the time: only what tells of the room is looked at. */
function followSession(current: Watch): () => void {
  const { room } = current
  return useSession.subscribe((now, before) => {
    if (bareJid(now.jid) !== current.account) return resetCabinModeration()
    if (now.conn !== 'online') {
      if (before.conn === 'online') setLoading(current)
      return
    }
    if (!current.device.sameConnection() || before.conn !== 'online') {
      current.device = deviceSession()
      current.fingerprint = moderationFingerprint(room)
      setLoading(current)
      void refreshCabinModeration()
      return
    }
    const isSame =
      findContact(now.contacts, room) === findContact(before.contacts, room) &&
      now.mucOccupantResources[room] === before.mucOccupantResources[room]
    if (!isSame) refreshIfChanged(current)
  })
}

function followPeople(current: Watch): () => void {
  let known = cabinScreenState()
  return onCabinScreenState(() => {
    const now = cabinScreenState()
    const isSame = now.room === current.room && now.people === known.people
    known = now
    if (!isSame && isOnline()) refreshIfChanged(current)
  })
}

export function resetCabinModeration(): void {
  watch?.stop()
  watch = undefined
  endModeration()
}

export async function watchCabinModeration(jid: string): Promise<void> {
  resetCabinModeration()
  const room = bareJid(jid)
  const device = deviceSession()
  const account = bareJid(device.local)
  const current: Watch = { room, account, device, fingerprint: moderationFingerprint(room), round: {}, stop: () => {} }
  watch = current
  const unsubscribe = [followSession(current), followPeople(current)]
  current.stop = () => unsubscribe.forEach((stop) => stop())
  beginModeration(account, room)
  await refreshCabinModeration()
}

handleModerationHeadline.connect((message, moderation) => {
  const current = watch
  const { type, from } = message.attrs
  if (!current || type !== 'headline' || from !== current.room || message.getChild('delay', NS.DELAY)) return
  if (!current.device.sameConnection()) return
  const { room, account } = current
  const record = readModeration(moderation, room, account)
  if (!record || isRetired(account, room, record.generation)) return
  const { generation } = cabinModerationState()
  if (generation && record.generation !== generation) {
    setLoading(current)
    void refreshCabinModeration()
  } else applyModerationState(record, account, false)
})

/** The head of the space silences somebody for everybody, or lifts it. */
export async function setCabinVoiceMuted(jid: string, nick: string, target: string, mute: boolean): Promise<void> {
  const current = watch
  const { status, compatible } = cabinModerationState()
  if (current?.room !== bareJid(jid) || status !== 'ready' || (mute && !compatible))
    throw new Error('Модерация у всех недоступна. Обновите сервер и приложения участников.')
  const { round } = current
  const answer = await setVoiceMuteByHead(current.room, nick, target, mute)
  if (watch !== current || current.round !== round || !current.device.sameConnection())
    throw new Error('Каюта или аккаунт сменились')
  if (!adoptAnswer(current, answer)) throw new Error('Сервер не подтвердил состояние микрофона')
}
