import { perAccountStore } from '@/core/account/perAccount'
import { bareJid } from '@/core/jid'
import { isArchiveCatchUpActive } from '@/core/session/archiveCatchUpActive'
import { isRoomJid } from '@/core/session/contactOf'
import { noteCaughtUp } from '@/core/session/standing'
import type { HistoryPage } from '@/xmpp/archive/chatHistoryPages'

/*
 * A chat shows its newest page at once, while what was missed is still read from the oldest on; a group is read from
 * the newest on. Until both ends meet, something is missing in between.
 */

interface HistoryGaps {
  /** By chat: the place of the first message below its gap. */
  below: Readonly<Record<string, number>>
}

export const useHistoryGaps = perAccountStore<HistoryGaps>(() => ({ below: {} }))

function setGap(chat: string, place: number | undefined): void {
  const { [bareJid(chat)]: known, ...others } = useHistoryGaps.getState().below
  if (place === known) return
  useHistoryGaps.setState({ below: place === undefined ? others : { ...others, [bareJid(chat)]: place } })
  if (place === undefined) noteCaughtUp(chat)
}

/** Whether some of what was missed in that one-to-one chat is still to come. */
export const isDirectGapOpen = (chat: string): boolean =>
  isArchiveCatchUpActive() && useHistoryGaps.getState().below[bareJid(chat)] !== undefined

export const closeGap = (chat: string): void => setGap(chat, undefined)

/** A page was read towards the beginning. Where it begins with something known, nothing is missing above it. */
export function notePageAbove(
  chat: string,
  { messages, added, complete, firstPlace }: Pick<HistoryPage, 'messages' | 'added' | 'complete' | 'firstPlace'>,
): void {
  const [oldest] = messages // none where a page holds read marks alone
  if (oldest) setGap(chat, !complete && added.includes(oldest) ? firstPlace : undefined)
}

/** What was missed in the chat is there up to this place. */
export function noteFilledTo(chat: string, place: number): void {
  if (place >= (useHistoryGaps.getState().below[bareJid(chat)] ?? Infinity)) closeGap(chat)
}

/** What was missed is there in all one-to-one chats. */
export function closeDirectGaps(): void {
  for (const chat of Object.keys(useHistoryGaps.getState().below)) if (!isRoomJid(chat)) closeGap(chat)
}
