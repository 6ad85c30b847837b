import { wait } from '@/core/wait'

/** A tab in the background does everything a second later. */
const TABS_DIFFER_MS = 5000
/** Browsers play nothing in a tab in which nobody has pressed anything: one that may play goes first. */
const MUTE_TAB_WAITS_MS = 1500

/** The same account may be open in several tabs: one of them tells of a text. */
export async function isFirstTabToTell(text: string): Promise<boolean> {
  const locks: LockManager | undefined = globalThis.navigator?.locks
  if (!locks) return true
  if (navigator.userActivation?.hasBeenActive === false) await wait(MUTE_TAB_WAITS_MS)
  return new Promise((answer) => {
    const take = (lock: Lock | null) => {
      answer(lock !== null)
      return lock ? wait(TABS_DIFFER_MS) : undefined
    }
    locks.request(`tremzor-told:${text}`, { ifAvailable: true }, take).catch(() => answer(true))
  })
}
