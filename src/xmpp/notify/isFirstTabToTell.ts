import { wait } from '@/core/wait'

/** A tab in the background does everything a second later. */
const TABS_DIFFER_MS = 5000
/** So long a tab leaves the text to one that can tell more of it. */
const POOR_TAB_WAITS_MS = 1500

/**
 * The same account may be open in several tabs: one of them tells of a text. `isClosed`: here it can't be read, since one
 * tab alone has the keys.
 */
export async function isFirstTabToTell(text: string, { isClosed = false } = {}): Promise<boolean> {
  const locks: LockManager | undefined = globalThis.navigator?.locks
  if (!locks) return true
  const isMute = navigator.userActivation?.hasBeenActive === false // nothing was pressed: browsers play nothing there
  if (isClosed || isMute) await wait(POOR_TAB_WAITS_MS)
  return new Promise((answer) => {
    const take = (lock: Lock | null) => {
      answer(lock !== null)
      return lock ? wait(TABS_DIFFER_MS) : undefined
    }
    locks.request(`tremzor-told:${text}`, { ifAvailable: true }, take).catch(() => answer(true))
  })
}
