import { bareJid } from '@/core/jid'
import { log } from '@/core/log/logger'
import { catchUpArchiveAgain } from '@/xmpp/archive/archiveCatchUp'
import { noteUntriedInRoom, readMissedInJoinedRooms } from '@/xmpp/archive/roomCatchUp'
import type { Element } from '@/xmpp/client/createXmppClient'
import { encryption } from '@/xmpp/ports'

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
