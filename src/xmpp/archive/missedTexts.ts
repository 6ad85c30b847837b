import { perAccount } from '@/core/account/perAccount'
import { useChatPrefs } from '@/core/chatprefs/chatPrefs'
import { isCabinRoom } from '@/core/jid'
import { serverNow } from '@/core/serverTime'
import type { ChatMessage } from '@/core/session/chatMessage'
import { contactOf } from '@/core/session/contactOf'
import { messagesWith } from '@/core/session/storedMessages'
import { setFields } from '@/core/setFields'
import { areMarksKnown } from '@/xmpp/markers/displayedSync'
import { asIncoming, closeChatNotice, onIncomingMessage } from '@/xmpp/notify/notificationPolicy'

/*
 * Whoever comes out of a tunnel, the phone in his pocket, hears of what was written meanwhile. What came while the program
 * was closed shows in the list alone.
 */

/** Once nothing more has come for so long, all chats are told of at the same moment: that makes one sound. */
const CALM_MS = 2000
/** No notice of a chat has room for more. */
const MOST_TOLD = 6

/** `since`: when this program first read the archive. `ids`: of the texts, by chat. */
const missed = perAccount(() => ({ since: Infinity, ids: new Map<string, string[]>() }))

export const beginToMiss = (): void => setFields(missed(), { since: Math.min(missed().since, serverNow()) })

/** An archive, or a room that repeats its last texts, has told of some that weren't here. */
export function noteMissed(chat: string, added: readonly ChatMessage[]): void {
  const { since, ids } = missed()
  const news = added.filter(({ mine, ts }) => !mine && ts > since)
  if (news.length === 0 || isCabinRoom(chat)) return
  ids.set(chat, [...(ids.get(chat) ?? []), ...news.map(({ id }) => id)])
  tellMissed()
}

let timer: ReturnType<typeof setTimeout> | undefined

/** To be called again once it is known what was read on other devices. */
export function tellMissed(): void {
  clearTimeout(timer)
  timer = setTimeout(() => {
    if (!areMarksKnown()) return
    for (const [chat, ids] of missed().ids) tellUnread(chat, new Set(ids))
    missed().ids.clear()
  }, CALM_MS)
}

function tellUnread(chat: string, ids: ReadonlySet<string>): void {
  if (contactOf(chat)?.mucAbsence) return // he has left the group meanwhile, on another device
  const { unread = 0 } = useChatPrefs.getState().get(chat)
  const theirs = messagesWith(chat).filter(({ mine, retracted }) => !mine && !retracted)
  const news = theirs.slice(Math.max(0, theirs.length - unread)).filter(({ id }) => ids.has(id))
  if (news.length === unread) closeChatNotice(chat) // what it told of before was read elsewhere
  for (const text of news.slice(-MOST_TOLD)) void onIncomingMessage({ ...asIncoming(chat, text), fromArchive: false })
}
