import { perAccount } from '@/core/account/perAccount'
import { findStoredMessage, messagesWith } from '@/core/session/storedMessages'
import type { ArchiveItem } from '@/xmpp/archive/archiveQuery'
import type { Element } from '@/xmpp/client/createXmppClient'
import { messageStableId } from '@/xmpp/receiving/messageElement'

/*
 * Servers tell whole seconds, and chats are ordered by time. So the messages of one second get milliseconds that keep
 * the order in which the server tells them.
 */

const SECOND_MS = 1000
/** Times further apart than this aren't ours to put right: a clock was set, or a sender dated his message. */
const NEAR_MS = 2 * SECOND_MS

/** Gives the time of each message of one reading, asked oldest first. */
export type ArchiveClock = (chat: string, message: Element, stamp: number) => number

export function createArchiveClock(): ArchiveClock {
  const lastTimes = new Map<string, number>()
  return (chat, message, stamp) => {
    const inSecond = (ts: number) => ts >= stamp && ts < stamp + SECOND_MS
    const known = findStoredMessage(chat, messageStableId(message))?.ts
    // A reading may begin within the second in which the one before it ended.
    const readBefore = () => messagesWith(chat).findLast(({ ts, fromArchive }) => fromArchive && inSecond(ts))?.ts
    const previous = lastTimes.get(chat) ?? (known === undefined ? readBefore() : undefined)
    const wanted = known !== undefined && inSecond(known) ? known : stamp
    const ts = previous !== undefined && previous >= wanted && previous - stamp < NEAR_MS ? previous + 1 : wanted
    lastTimes.set(chat, ts)
    return ts
  }
}

export const timedBy = (clock: ArchiveClock, chat: string, item: ArchiveItem): ArchiveItem =>
  item.ts === undefined ? item : { ...item, ts: clock(chat, item.msg, item.ts) }

/** More than the longest reading of a room's gap takes, which would push out where the other chats go on. */
const PAGES_KEPT = 1000

/** The last pages that were read, by their first archive id: when each began then, and the ids of its messages. */
const readPages = perAccount(() => new Map<string, { ts: number | undefined; ids: string[] }>())

function notePage(chat: string, page: readonly ArchiveItem[]): void {
  if (!page[0]) return
  const key = `${chat} ${page[0].archiveId}`
  const pages = readPages()
  pages.delete(key) // read again, it is the newest
  pages.set(key, { ts: page[0].ts, ids: page.map(({ msg }) => messageStableId(msg)) })
  if (pages.size > PAGES_KEPT) pages.delete(pages.keys().next().value!)
}

/** Where such a page begins now: a catch-up that ran beside it may have moved its messages behind older ones. */
function startOfPage(chat: string, archiveId: string): number | undefined {
  const { ts, ids = [] } = readPages().get(`${chat} ${archiveId}`) ?? {}
  for (const id of ids) {
    const stored = findStoredMessage(chat, id)
    if (stored) return stored.ts
  }
  return ts
}

/** One page of a chat with its times. Pages come newest first, so it also has to end before the one at `beforeId`. */
export function timeChatPage(chat: string, items: readonly ArchiveItem[], beforeId?: string): ArchiveItem[] {
  const clock = createArchiveClock()
  const page = items.map((item) => timedBy(clock, chat, item))
  let next = beforeId ? startOfPage(chat, beforeId) : undefined
  for (let place = page.length - 1; place >= 0 && next !== undefined; place--) {
    const item = page[place]!
    if (item.ts === undefined || item.ts < next || item.ts - next >= NEAR_MS) break
    page[place] = { ...item, ts: --next }
  }
  notePage(chat, page)
  return page
}
