import { makeId } from '@/core/ids'
import { observableStore } from '@/core/observableStore'
import { readItem, writeItem } from '@/core/storedItem'

/* The tabs of a browser share the microphone, and the ears that hear what they play. */

const BEGINS_KEY = 'tremzor:talk-begins'
const HEARD = 'tremzor-heard:'
const here = makeId(HEARD)

const locks = (): LockManager | undefined => navigator.locks

/** The other tabs in which the user is heard. Each holds a lock meanwhile, which goes with it however it ends. */
const heardTabs = observableStore((): { tabs: readonly string[] } => ({ tabs: [] }))

/** Whether others hear the user through another tab. */
export const isHeardElsewhere = (): boolean => heardTabs.getState().tabs.length > 0
export const onHeardElsewhere = heardTabs.subscribe

async function follow(tab: string): Promise<void> {
  heardTabs.setState(({ tabs }) => ({ tabs: [...tabs, tab] }))
  const forget = () => heardTabs.setState(({ tabs }) => ({ tabs: tabs.filter((other) => other !== tab) }))
  await locks()?.request(tab, { mode: 'shared' }, forget)
}

async function findHeardTabs(): Promise<void> {
  const now = await locks()?.query()
  for (const { name = '' } of now?.held ?? [])
    if (name.startsWith(HEARD) && name !== here && !heardTabs.getState().tabs.includes(name)) void follow(name)
}

/** From now on calls back when a talk begins in another tab. */
export function followOtherTabTalks(onBegin: () => void): void {
  window.addEventListener('storage', ({ key, newValue }) => {
    if (key !== BEGINS_KEY || !newValue) return
    onBegin()
    void findHeardTabs()
  })
  void findHeardTabs()
}

export function tellTalkBegins(): void {
  // As long as the last one: there is room for it in a full storage, too.
  writeItem(BEGINS_KEY, readItem(BEGINS_KEY) === '1' ? '2' : '1')
}

let fallSilent: (() => void) | undefined

/** Whether others hear the user through this tab. */
export function noteHeardHere(isHeard: boolean): void {
  if (isHeard === Boolean(fallSilent)) return
  fallSilent?.()
  fallSilent = undefined
  if (!isHeard) return
  const silence = new Promise<void>((resolve) => (fallSilent = resolve))
  void locks()?.request(here, () => {
    tellTalkBegins() // only now the others find the lock
    return silence
  })
}
