import { joinList } from '@/core/joinList'
import { log } from '@/core/log/logger'

/** What may load once the chats are on the screen. Each start of the main window runs it, so it must bear a repeat. */
export const afterStart = joinList<() => unknown>()

export async function runAfterStart(): Promise<void> {
  for (const begin of afterStart) {
    try {
      await begin()
    } catch (error) {
      log.warn('app', 'work after the start failed', error)
    }
  }
}
