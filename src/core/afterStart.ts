import { joinList } from '@/core/joinList'
import { log } from '@/core/log/logger'
import { wait } from '@/core/wait'

/** What may load once the chats are on the screen. Each start of the main window runs it, so it must bear a repeat. */
export const afterStart = joinList<() => unknown>()

/** A file that never comes, as from a connection that died, mustn't keep the others away. */
const LONGEST_TURN_MS = 10_000

export async function runAfterStart(): Promise<void> {
  for (const begin of afterStart) {
    try {
      await Promise.race([begin(), wait(LONGEST_TURN_MS)])
    } catch (error) {
      log.warn('app', 'work after the start failed', error)
    }
  }
}
