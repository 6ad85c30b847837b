import { perAccount } from '@/core/account/perAccount'
import { useChatPrefs } from '@/core/chatprefs/chatPrefs'
import { bareJid, localPart } from '@/core/jid'
import { log } from '@/core/log/logger'
import { playMessageSound, soundEnabled } from '@/core/notify/sounds'
import { closeWorkerNotices } from '@/core/notify/systemNotice'
import { detectPlatform } from '@/core/platform/detect'
import { isSignalModeMessage } from '@/core/protocol/signalIds'
import type { ChatMessage } from '@/core/session/chatMessage'
import type { Contact } from '@/core/session/contact'
import { findContact } from '@/core/session/contactList'
import { contactOf } from '@/core/session/contactOf'
import { namedAuthor } from '@/core/session/roomAuthor'
import { useSession } from '@/core/session/sessionStore'
import { messageIds } from '@/core/session/messageIndex'
import { standingIn } from '@/core/session/standing'
import { findStoredMessage } from '@/core/session/storedMessages'
import { wait } from '@/core/wait'
import { isUserAway, noteWrittenElsewhere } from '@/core/window/userAway'
import { captureSession } from '@/xmpp/client/captureSession'
import { getBlobUrl } from '@/xmpp/sending/sentPreviews'
import { androidNotifications, encryption, isScreenShown, openNotifiedChat } from '@/xmpp/ports'
import { isChatOnScreen, isChatVisible } from '@/xmpp/notify/chatVisibility'
import {
  flashWindow,
  isWindowFocused,
  notificationsEnabled,
  showDesktopNotification,
} from '@/xmpp/notify/desktopNotification'
import { isFirstTabToTell } from '@/xmpp/notify/isFirstTabToTell'
import {
  changeLine,
  FROM_REFUSED,
  HIDDEN_FROM_VIEWERS,
  isOmemoNotice,
  type NoticeLine,
  notificationText,
} from '@/xmpp/notify/notificationTexts'

/*
 * | Whoever gets a text and                   | has read it                             | is told of it                    |
 * | ----------------------------------------- | --------------------------------------- | -------------------------------- |
 * | sees it come                              | at once (`readIfViewed`)                | no                               |
 * | reads it on another device                | when that one says so                   | unless that is within 0.6 s      |
 * | the same, but older ones are closed there | once he has read those (`isPastUnread`) | likewise                         |
 * | has muted the chat                        | once he looks into it (`onChatOpened`)  | no                               |
 * | does anything else, or nothing for 2 min  | likewise                                | with a sound, at most every 30 s |
 * | had no line when it came                  | as above                                | likewise (`missedTexts.ts`)      |
 */

/** Further messages of one person within this time stay quiet, unless the first was read. */
const CHAT_ALERT_GAP_MS = 30_000
const lastChatAlertAt = perAccount(() => new Map<string, number>())

/** When the user last read or wrote in a chat, on any of his devices. */
const lastUseAt = perAccount(() => new Map<string, number>())
const noteUse = (peer: string) => void lastUseAt().set(bareJid(peer), Date.now())
/** Whoever talks on another device reads the next text there. */
const TALK_MS = 2 * 60_000
/** A device that shows the chat says sooner that a text is read. */
const READ_ELSEWHERE_MS = 600

const noticeTag = (peer: string) => `msg-${peer}`

/** As many as a system shows. */
const NOTICE_LINES = 3
const NOTICE_LENGTH = 180
/** Where the last ones are deleted, it goes on with those before. A group may write thousands until somebody reads. */
const KEPT_LINES = 50
/** What the notice of a chat tells of, by chat. */
const noticeLines = perAccount(() => new Map<string, readonly NoticeLine[]>())

/** By chat: removes its system notification. */
const shownNotifications = perAccount(() => new Map<string, () => void>())

/** Closes all chat notifications at the end of a login: they are for that user, and a click would open his chat. */
export function closeChatNotifications(): void {
  for (const close of shownNotifications().values()) close()
  void closeWorkerNotices() // also those from before a reload
}

export interface IncomingMessage extends Pick<Partial<ChatMessage>, 'id' | 'mediaKind' | 'fileName'> {
  /** The chat: a person or a room. */
  peerJid: string
  /** Who writes in a group: its notice may hold the texts of several people. */
  author?: string
  body: string
  /** The message couldn't be decrypted, and the body only says so. */
  omemoError?: boolean
  mine: boolean
  /** Replayed by a room. */
  fromArchive: boolean
  /** Whether the message was new. */
  inserted: boolean
  /** Its text stays out of every notification. */
  secret?: boolean
}

/** A text of the chat that has just been added to it. */
export function asIncoming(peerJid: string, message: ChatMessage): IncomingMessage {
  const { id, body, mediaKind, fileName, omemoError, mine, fromArchive = false } = message
  const { authenticatedSender = '', senderDevice, ts } = message
  const content = encryption.isRefusedWriting(authenticatedSender, senderDevice, ts)
    ? { body: FROM_REFUSED }
    : { body, mediaKind, fileName, omemoError }
  const author = message.mucNick && namedAuthor(message)
  return { ...content, id, peerJid, author, mine, fromArchive, inserted: true, secret: isSignalModeMessage(message) }
}

const account = () => bareJid(useSession.getState().jid)

async function isAppCovered(): Promise<boolean> {
  if (detectPlatform() !== 'android') return false
  return androidNotifications.appCovered().catch(() => true)
}

/** Whether the user sees the chat now; undefined when the account changed meanwhile. */
export async function isViewing(peer: string): Promise<boolean | undefined> {
  const owner = account()
  const focused = await isWindowFocused()
  if (account() !== owner) return undefined
  if (!focused || isUserAway()) return false
  const covered = isChatVisible(owner, peer) && (await isAppCovered())
  if (account() !== owner) return undefined
  return !covered && isChatOnScreen(owner, peer, useSession.getState().activeJid)
}

/** Whether what comes into the chat now comes before the user's eyes: he may read further up. */
export const seesNews = async (peer: string): Promise<boolean> =>
  (await isViewing(peer)) === true && standingIn(peer) === 'end'

function burstPause(peer: string): number | undefined {
  const last = lastChatAlertAt().get(peer) ?? -Infinity
  const since = Date.now() - last
  if (since < CHAT_ALERT_GAP_MS && last > (lastUseAt().get(peer) ?? 0)) return since
  lastChatAlertAt().set(peer, Date.now())
  return undefined
}

function titleOf(peer: string): string {
  const contact = contactOf(peer) ?? { jid: peer, name: localPart(peer) }
  return useChatPrefs.getState().displayName(contact, useSession.getState().jid) || peer
}

function wordsOf(message: IncomingMessage): string {
  if (message.secret) return 'Защищённое сообщение'
  return (message.author ? `${message.author}: ` : '') + notificationText(message)
}

/** Many write "Привет" first, and then what it is about: the notice says both. */
function noticeText(peer: string): string {
  let lines = (noticeLines().get(peer) ?? []).slice(-NOTICE_LINES).map(({ says }) => says)
  while (lines.length > 1 && lines.join('\n').length > NOTICE_LENGTH) lines = lines.slice(1)
  return lines.join('\n')
}

function addNoticeLine(peer: string, line: NoticeLine): void {
  noticeLines().set(peer, [...(noticeLines().get(peer) ?? []), line].slice(-KEPT_LINES))
}

async function showNotice(peer: string, quiet: boolean): Promise<void> {
  const { sameAccount } = captureSession()
  const words = isScreenShown() ? HIDDEN_FROM_VIEWERS : { title: titleOf(peer), body: noticeText(peer) }
  const request = { ...words, quiet, peerJid: peer, tag: noticeTag(peer) }
  const close = await showDesktopNotification(request, () => openNotifiedChat(peer))
  if (close && !sameAccount()) close()
  else if (close) shownNotifications().set(peer, close)
}

export const isRead = (peer: string): boolean => useChatPrefs.getState().get(peer).unread === 0

/** Texts that he saw on a device that can't open all before them: the chat is still unread. */
const seenAlone = perAccount(() => new Set<string>())
export const noteSeenAlone = (id: string): unknown => seenAlone().add(id)

/** Gives the user's other devices time to say that he has the chat before his eyes there. */
async function isReadElsewhere(peer: string, id = ''): Promise<boolean> {
  // A phone in a pocket may fall asleep before a timer ends, unless it has just been awake for the same talk.
  const isTalking = Date.now() - (lastUseAt().get(peer) ?? 0) < TALK_MS
  if (isTalking || detectPlatform() !== 'android') await wait(READ_ELSEWHERE_MS)
  const text = findStoredMessage(peer, id)
  return isRead(peer) || (text !== undefined && messageIds(text).some((name) => seenAlone().has(name)))
}

/** Android shows its own, and decides itself whether the app is in front. */
function notifyOnAndroid(peer: string, message: IncomingMessage): void {
  const { id, body, mine, fromArchive, inserted, secret } = message
  if (mine || fromArchive || (secret && !inserted) || !body.trim() || useChatPrefs.getState().isMuted(peer)) return
  androidNotifications.incoming({ from: peer, fromName: titleOf(peer), id, body: wordsOf(message) }).catch(() => {})
}

/** Texts are coming into the chat. Whoever looks at its end has read them, and sees no number flash up. */
export function readIfViewed(peer: string): void {
  const { holdUnread, markRead } = useSession.getState()
  const countAgain = holdUnread(peer)
  const decide = async () => {
    try {
      if (await seesNews(peer)) markRead(peer)
    } finally {
      countAgain()
    }
  }
  void decide()
}

/** What an incoming message does besides entering its chat: sound and notification. */
export async function onIncomingMessage(message: IncomingMessage): Promise<void> {
  const peer = bareJid(message.peerJid)
  const { id, body, mine, fromArchive, inserted } = message
  if (mine && !fromArchive) noteUse(peer)
  // A photo from here may come back from its group before it was added.
  const isFromHere = !inserted || getBlobUrl(id ?? '') !== undefined
  if (mine && !fromArchive && !isFromHere) noteWrittenElsewhere()
  if (mine || fromArchive) return
  const { account: owner, sameAccount } = captureSession()
  if ((await isReadElsewhere(peer, id)) || !sameAccount()) return
  notifyOnAndroid(peer, message)
  if (!inserted || !body || isOmemoNotice(body)) return
  const viewing = await isViewing(peer)
  if (viewing === undefined) return

  const prefs = useChatPrefs.getState()
  if (prefs.isMuted(peer)) {
    log.info('ui', 'incoming muted - silence sound/toast/flash', { muteUntil: prefs.get(peer).muteUntil })
    return
  }
  if (viewing) {
    log.debug('ui', 'incoming viewing chat - no sound/toast')
    return
  }
  const since = burstPause(peer)
  const quiet = since !== undefined
  addNoticeLine(peer, { id, says: wordsOf(message) })
  const isFirst = await isFirstTabToTell(`${owner} ${peer} ${id ?? body}`, { isClosed: message.omemoError })
  if (!isFirst || !sameAccount() || isRead(peer)) return
  if (quiet) log.debug('ui', 'notify suppressed by burst throttle', { since })
  else if (soundEnabled()) playMessageSound()
  if (notificationsEnabled()) {
    if (detectPlatform() === 'android') log.debug('ui', 'native shell – системное уведомление уже показано')
    else {
      await showNotice(peer, quiet)
      if (!quiet) flashWindow()
    }
  }
  if (quiet) return
  log.info('ui', 'incoming message notify', {
    peer,
    viewing,
    unread: useSession.getState().totalUnread(),
    sound: soundEnabled(),
    notifications: notificationsEnabled(),
  })
}

/** For whoever has put the program away: what a chat wants of him although nobody wrote there. */
export function tellInNotice(peer: string, says: string): void {
  if (useChatPrefs.getState().isMuted(peer)) return
  if (detectPlatform() === 'android') {
    androidNotifications.incoming({ from: peer, fromName: titleOf(peer), body: says }).catch(() => {})
    return
  }
  addNoticeLine(peer, { says })
  if (soundEnabled()) playMessageSound()
  if (notificationsEnabled()) void showNotice(peer, false)
}

export function closeChatNotice(peer: string): void {
  noticeLines().delete(bareJid(peer))
  androidNotifications.clearChat(bareJid(peer)).catch(() => {})
  shownNotifications().get(bareJid(peer))?.()
  shownNotifications().delete(bareJid(peer))
  void closeWorkerNotices(noticeTag(bareJid(peer))) // also one from before a reload
}

/** An unread text was deleted for everybody, or corrected: the notice goes on with what is unread now, without a sound. */
export function changeNotice(chat: string, id: string, corrected?: ChatMessage): void {
  const peer = bareJid(chat)
  const body = corrected ? wordsOf(asIncoming(peer, corrected)) : ''
  if (detectPlatform() === 'android') {
    androidNotifications.change({ from: peer, fromName: titleOf(peer), id, body }).catch(() => {})
    return
  }
  const lines = noticeLines().get(peer) ?? []
  if (corrected && !lines.some((line) => line.id === id)) return
  const left = changeLine(lines, id, body)
  if (left.length === 0) return closeChatNotice(peer)
  noticeLines().set(peer, left)
  if (shownNotifications().has(peer)) void showNotice(peer, true) // else another tab shows it
}

/** Closes the notices of chats whose last unread message was read on another device, or deleted. */
export function closeReadNotices(now: readonly Contact[], before: readonly Contact[]): void {
  for (const { jid, unread } of before)
    if (unread && !findContact(now, jid)?.unread) {
      noteUse(jid)
      closeChatNotice(jid)
    }
}

/** The user sees the chat, all of it or up to that text: nothing about it may call for attention any more. */
export function onChatOpened(peer: string, upTo?: ChatMessage): void {
  useSession.getState().markRead(peer, upTo)
  closeChatNotice(peer)
  flashWindow(false)
}
