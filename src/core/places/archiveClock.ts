import { findStoredMessage, messagesWith } from '@/core/session/storedMessages'

/*
 * Servers tell whole seconds, and read marks hold up to a time. So the messages of one second get milliseconds that
 * keep the order in which the server tells them.
 */

const SECOND_MS = 1000
/** Times further apart than this aren't ours to put right: a clock was set, or a sender dated his message. */
const NEAR_MS = 2 * SECOND_MS

/** Gives the time of each message of one reading, asked oldest first. */
export type ArchiveClock = (chat: string, messageId: string, stamp: number) => number

export function createArchiveClock(): ArchiveClock {
  const lastTimes = new Map<string, number>()
  return (chat, messageId, stamp) => {
    const inSecond = (ts: number) => ts >= stamp && ts < stamp + SECOND_MS
    const known = findStoredMessage(chat, messageId)?.ts
    // A reading may begin within the second in which the one before it ended.
    const readBefore = () => messagesWith(chat).findLast(({ ts, fromArchive }) => fromArchive && inSecond(ts))?.ts
    const previous = lastTimes.get(chat) ?? (known === undefined ? readBefore() : undefined)
    const wanted = known !== undefined && inSecond(known) ? known : stamp
    const ts = previous !== undefined && previous >= wanted && previous - stamp < NEAR_MS ? previous + 1 : wanted
    lastTimes.set(chat, ts)
    return ts
  }
}
