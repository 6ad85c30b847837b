import { perAccount } from '@/core/account/perAccount'
import { conditionOf } from '@/core/errorText'
import { bareJid, isCabinRoom } from '@/core/jid'
import { isRoomJid } from '@/core/session/contactOf'
import { log } from '@/core/log/logger'
import type { ChatMessage } from '@/core/session/chatMessage'
import { placeOf } from '@/core/session/messageOrder'
import { assignedId } from '@/core/session/sameMessage'
import { useSession } from '@/core/session/sessionStore'
import { messagesWith } from '@/core/session/storedMessages'
import { keepStoredList, readStoredList } from '@/core/storedList'
import { catchUpArchiveAgain } from '@/xmpp/archive/archiveCatchUp'
import { awaitedPages, fetchMamHistory, type Stretch } from '@/xmpp/archive/chatHistoryPages'
import { noteUntriedInRoom, readMissedInJoinedRooms } from '@/xmpp/archive/roomCatchUp'
import { readWaitingAgain } from '@/xmpp/archive/syncPoint'
import type { Element } from '@/xmpp/client/createXmppClient'
import { flushLocalHistoryInTurn } from '@/xmpp/history/localHistory'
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

/** Answers how far down it was read. What an archive no longer has doesn't keep the rest closed. */
async function readStretch({ chat, beforeId, beforePlace, downTo }: Stretch): Promise<number> {
  const options = { keepCursor: true }
  try {
    let page = await fetchMamHistory(chat, { ...options, beforeId, beforePlace })
    while (page.firstId && !page.complete && (page.firstPlace ?? 0) > downTo)
      page = await fetchMamHistory(chat, { ...options, beforeId: page.firstId, beforePlace: page.firstPlace })
    return page.firstPlace ?? Infinity
  } catch (error) {
    if (conditionOf(error) !== 'item-not-found') throw error
    return Infinity
  }
}

/** Reads what waits in a chat for the user's word on a device. */
async function readAwaitedIn(chat: string): Promise<void> {
  for (const page of [...awaitedPages()].filter((each) => each.chat === chat)) {
    await readStretch(page)
    awaitedPages().delete(page) // what still waits was noted anew
  }
  const archive = isRoomJid(chat) ? chat : bareJid(useSession.getState().jid)
  const isAwaited = ({ omemoError, omemoTrustHelp }: ChatMessage) => omemoError && omemoTrustHelp
  if (!messagesWith(chat).some(isAwaited)) return
  const archived = messagesWith(chat).filter((message) => assignedId(message, archive))
  let readDownTo = Infinity
  for (const [at, message] of [...archived.entries()].toReversed()) {
    if (!isAwaited(message) || placeOf(message) >= readDownTo) continue
    const next = archived[at + 1]
    const start = next && { beforeId: assignedId(next, archive), beforePlace: placeOf(next) }
    readDownTo = await readStretch({ chat, ...start, downTo: placeOf(message) })
  }
}

const keyOf = (account: string) => `tremzorchat-read-since-decision:${account}`

/** Chats that were read since the last decision on a device. The next start needn't ask for them again. */
const decision = perAccount(() => {
  const account = bareJid(useSession.getState().jid)
  return { account, read: new Set(readStoredList(keyOf(account))) }
})

/**
 * The user has decided on a device, a friend's or his own, or has brought chats here from elsewhere: what waited may be
 * readable now, wherever it stands.
 */
export function noteDecision(): void {
  const { account } = decision()
  decision().read = new Set()
  keepStoredList(keyOf(account), [])
  readWaitingAgain(account)
}

/**
 * Reads what the last decision may have opened: the sync points may have passed it long ago. Where the line breaks, or a
 * group isn't joined yet, the next connection does.
 */
export async function readAwaited(): Promise<void> {
  const { account, read } = decision()
  const isReadable = (jid: string) => !isRoomJid(jid) || (isMucSendReady(jid) && !isCabinRoom(jid))
  const chats = useSession.getState().contacts.filter(({ jid }) => !read.has(jid) && isReadable(jid))
  try {
    for (const { jid } of chats)
      try {
        await readAwaitedIn(jid)
        read.add(jid)
      } catch (error) {
        if (!conditionOf(error)) throw error // otherwise the archive refuses this chat alone, or for now
      }
  } finally {
    // What was opened, and isn't stored yet, would stay closed after a crash.
    const isStored = chats.length > 0 && (await flushLocalHistoryInTurn())
    if (isStored && read === decision().read) keepStoredList(keyOf(account), [...read]) // no other decision since
  }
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
