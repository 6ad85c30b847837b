import { perAccount } from '@/core/account/perAccount'
import { keepItem, keepItemAnyway } from '@/core/keptStorage'
import { recordOf } from '@/core/json'
import { bareJid } from '@/core/jid'
import type { ChatMessage } from '@/core/session/chatMessage'
import { isRoom } from '@/core/session/contact'
import { contactOf } from '@/core/session/contactOf'
import { placeOf } from '@/core/session/messageOrder'
import { assignedId } from '@/core/session/sameMessage'
import { useSession } from '@/core/session/sessionStore'
import { findStoredMessage, messagesWith } from '@/core/session/storedMessages'
import { parseItem } from '@/core/storedItem'
import { wait } from '@/core/wait'
import { captureSession } from '@/xmpp/client/captureSession'
import { areMarksKnown, isPastUnread, publishDisplayedMds, publishedMark } from '@/xmpp/markers/displayedSync'
import { markCallSeen, markChatDisplayed } from '@/xmpp/markers/receiptsAndMarkers'

/** How far a chat is read. */
interface ReadMark {
  /** The text, as its sender knows it. */
  id: string
  /** The same in the archive, as the user's own devices know it. */
  stanzaId?: string
  /** Where it stands: it may be deleted by the time that it is told. Earlier versions kept none. */
  place?: number
  /** How far the own devices were known to have read by then. */
  published?: string
}

type Marks = Record<string, ReadMark>

/*
 * What the others and the own devices haven't heard yet, by chat: it was read without a line, or on one that died. Each
 * connection tells it, also after a restart.
 */

/** Nobody reads more chats before the line is back. */
const KEPT = 100
/** The server answers sooner. */
const ANSWER_MS = 2000

const keyOf = (account: string) => `tremzorchat-read-untold:${account}`

const untold = (account: string) => recordOf(parseItem(keyOf(account))) as Marks

function keep(account: string, marks: Marks): void {
  const kept = Object.entries(marks).slice(-KEPT)
  if (kept.length > 0) keepItemAnyway(keyOf(account), JSON.stringify(Object.fromEntries(kept)))
  else keepItem(keyOf(account), null)
}

const isFurther = (a: ReadMark | undefined, b: ReadMark) => (a?.place ?? 0) > (b.place ?? Infinity)
const isSame = (a: ReadMark | undefined, b: ReadMark) => a?.id === b.id && a.stanzaId === b.stanzaId

function forget(account: string, chat: string): void {
  const { [chat]: told, ...others } = untold(account)
  if (told) keep(account, others)
}

/** Other devices may never get that text, and then don't know what was read before it. */
const isTakenBack = (chat: string, { id, stanzaId = id }: ReadMark) =>
  Boolean(findStoredMessage(chat, stanzaId)?.retracted)

/** How far each chat was told in this run: an older mark must not come after it. */
const furthest = perAccount(() => new Map<string, ReadMark>())

/** Tells the others and the user's own devices, now or once they can be told. */
async function tellRead(chat: string, mark: ReadMark): Promise<void> {
  const { account, sameAccount } = captureSession()
  // Whoever deletes the last text that he has read looks at an older one then.
  const known = furthest().get(chat) ?? untold(account)[chat]
  if (isFurther(known, mark) && !isTakenBack(chat, known!)) return
  furthest().set(chat, mark)
  const told = tell(chat, mark)
  // A line that has just died answers late, and the phone may be put away by then.
  const isHeard = await Promise.race([told, wait(ANSWER_MS).then(() => false)])
  if (!sameAccount()) return
  const { [chat]: before, ...others } = untold(account)
  if (!isHeard && !isSame(before, mark))
    keep(account, { ...others, [chat]: { ...mark, published: publishedMark(chat) } })
  if (!(await told) || !sameAccount()) return
  const last = untold(account)[chat]
  if (last === before || isSame(last, mark)) forget(account, chat)
}

/** False when it must be told again. */
async function tell(chat: string, { id, stanzaId }: ReadMark): Promise<boolean> {
  const contact = contactOf(chat)
  const group = isRoom(contact)
  const isOnline = () => useSession.getState().conn === 'online'
  if (!isOnline() || (group && !contact?.mucJoined)) return false // a room accepts nothing from outside
  await markChatDisplayed(chat, [id], { group })
  if (isPastUnread(chat, id)) return areMarksKnown()
  return stanzaId ? publishDisplayedMds(chat, stanzaId, { group }) : isOnline()
}

/** Nobody waits to hear that the line about his call was seen, and other devices may never get what was taken back. */
const isText = ({ mine, omemoError, callEvent, retracted }: ChatMessage) =>
  !mine && !omemoError && !callEvent && !retracted

/** The user looks at the chat, or at these texts of it. */
export function tellHowFarRead(chat: string, list: readonly ChatMessage[] = messagesWith(chat)): void {
  const { jid } = useSession.getState()
  const last = list.findLast(({ mine }) => !mine)
  if (last?.callEvent) void markCallSeen(chat, last.id)
  const newest = list.findLast(isText)
  if (!newest) return
  const group = isRoom(contactOf(chat))
  const stanzaId = assignedId(newest, group ? bareJid(chat) : bareJid(jid))
  const id = (group && stanzaId) || newest.id
  void tellRead(bareJid(chat), { id, place: placeOf(newest), ...(stanzaId && { stanzaId }) })
}

/** To be called once the server has said how far the other own devices have read: what one of them read further is told. */
export function tellWhatWasRead(): void {
  const account = bareJid(useSession.getState().jid)
  for (const [chat, kept] of Object.entries(untold(account))) {
    const ours = findStoredMessage(chat, kept.stanzaId ?? kept.id)
    const mark = { ...kept, place: kept.place ?? (ours && placeOf(ours)) }
    const published = publishedMark(chat) ?? ''
    const theirs = findStoredMessage(chat, published)
    const areBothKnown = theirs && mark.place !== undefined
    if (areBothKnown && placeOf(theirs) > mark.place!) forget(account, chat)
    // Otherwise theirs may be newer: ours must not take its place.
    else if (areBothKnown || !published || published === mark.published) void tellRead(chat, mark)
  }
}
