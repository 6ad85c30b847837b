import { bareJid, isCabinRoom } from '@/core/jid'
import { log } from '@/core/log/logger'
import type { ChatMessage } from '@/core/session/chatMessage'
import { isRoomJid } from '@/core/session/contactOf'
import { findSameIdentity } from '@/core/session/messageIndex'
import { placeOf } from '@/core/session/messageOrder'
import { assignedId } from '@/core/session/sameMessage'
import { useSession } from '@/core/session/sessionStore'
import { messagesWith } from '@/core/session/storedMessages'
import { catchUpArchiveAgain } from '@/xmpp/archive/archiveCatchUp'
import { fetchMamHistory, type Stretch, takeAwaitedPages } from '@/xmpp/archive/chatHistoryPages'
import { noteUntriedInRoom, readMissedInJoinedRooms } from '@/xmpp/archive/roomCatchUp'
import { captureSession } from '@/xmpp/client/captureSession'
import type { Element } from '@/xmpp/client/createXmppClient'
import { encryption } from '@/xmpp/ports'
import { isMucSendReady } from '@/xmpp/rooms/roomState'

const FIRST_PAUSE_MS = 2000
/** Pauses grow up to this: a full disk fails every time. */
const LONGEST_PAUSE_MS = 5 * 60_000

let pause = FIRST_PAUSE_MS
let timer: ReturnType<typeof setTimeout> | undefined

/**
 * Reads messages again that couldn't be decrypted before and may be readable now, in one-to-one chats and in groups.
 */
export async function readArchivesAgain(keys?: { otherKeys?: boolean }): Promise<void> {
  await Promise.all([catchUpArchiveAgain(), readMissedInJoinedRooms(keys)])
}

async function readStretch({ chat, beforeId, beforePlace, downTo }: Stretch): Promise<void> {
  const options = { group: isRoomJid(chat), keepCursor: true }
  let page = await fetchMamHistory(chat, { ...options, beforeId, beforePlace })
  while (page.firstId && !page.complete && (page.firstPlace ?? 0) > downTo)
    page = await fetchMamHistory(chat, { ...options, beforeId: page.firstId, beforePlace: page.firstPlace })
}

/** What an archive no longer has, or refuses, doesn't keep the rest closed. */
async function tryStretch(stretch: Stretch): Promise<void> {
  const { sameConnection } = captureSession()
  try {
    await readStretch(stretch)
  } catch (error) {
    if (!sameConnection()) throw error
  }
}

/** Reads what shows in a chat as waiting for the user's word on a device. */
async function readAwaitedIn(chat: string): Promise<void> {
  const archive = isRoomJid(chat) ? chat : bareJid(useSession.getState().jid)
  const isAwaited = (message?: ChatMessage) => message?.omemoError && message.omemoTrustHelp
  if (!messagesWith(chat).some(isAwaited)) return
  const archived = messagesWith(chat).filter((message) => assignedId(message, archive))
  for (const [at, message] of [...archived.entries()].toReversed()) {
    if (!isAwaited(message) || !isAwaited(findSameIdentity(messagesWith(chat), message))) continue
    const next = archived[at + 1]
    const start = next && { beforeId: assignedId(next, archive), beforePlace: placeOf(next) }
    await tryStretch({ chat, ...start, downTo: placeOf(message) })
  }
}

/**
 * The user has decided on a device, a friend's or his own: what it wrote may be readable now, wherever it stands. The
 * sync points may have passed it long ago.
 */
export async function readAwaited(): Promise<void> {
  for (const page of takeAwaitedPages()) await tryStretch(page)
  const isReadable = ({ jid }: { jid: string }) => !isRoomJid(jid) || (isMucSendReady(jid) && !isCabinRoom(jid))
  for (const { jid } of useSession.getState().contacts.filter(isReadable)) await readAwaitedIn(jid)
}

async function round(): Promise<void> {
  timer = undefined
  if (!encryption.isReady()) return // whatever loads the keys calls this again
  pause = Math.min(pause * 2, LONGEST_PAUSE_MS)
  await readArchivesAgain().catch((error: unknown) => log.info('mam', 'reading again ended early', { error }))
  if (!timer) pause = FIRST_PAUSE_MS
}

/** To be called for a message that came while the keys weren't loaded: nothing else is known to be wrong with it. */
export function readAgainSoon(message: Element): void {
  if (message.attrs.type === 'groupchat') noteUntriedInRoom(bareJid(message.attrs.from))
  timer ??= setTimeout(() => void round(), pause)
}
