import { wait } from '@/core/wait'
import { taskQueue } from '@/core/taskQueue'
import { encryption } from '@/xmpp/ports'
import { isCurrentSession, type LiveSession } from '@/xmpp/session/liveSession'

/** An older call signal is outdated: the caller has given up. */
const KEPT_MS = 30_000
const WAITING_LIMIT = 64
const LOOK_EVERY_MS = 200

const inOrder = taskQueue()
let waiting = 0

/**
 * Waits until calls can be decrypted. The presence is sent before the keys are loaded, and people may call at once. The
 * roster says who may ring.
 */
async function untilCallsOpen(session: LiveSession, arrivedAt: number): Promise<boolean> {
  while (isCurrentSession(session) && Date.now() - arrivedAt < KEPT_MS) {
    if (encryption.isReady() && (await session.ensureRoster?.())) return true
    await wait(LOOK_EVERY_MS)
  }
  return false
}

/** Decrypts call signals one after the other: a hangup that overtook its call would let the phone ring on. */
export async function inCallOrder(session: LiveSession, open: () => Promise<void>): Promise<void> {
  if (waiting >= WAITING_LIMIT) return
  const arrivedAt = Date.now()
  waiting++
  try {
    await inOrder(async () => {
      if (await untilCallsOpen(session, arrivedAt)) await open()
    })
  } finally {
    waiting--
  }
}
