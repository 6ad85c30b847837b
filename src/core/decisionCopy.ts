import { log } from '@/core/log/logger'
import { changeRecord } from '@/core/recordDatabase'
import { holdItem, itemKeys, readItem, storeHeldItems, takeHeldItem, writeItem } from '@/core/storedItem'
import { withTimeout } from '@/core/withTimeout'

/** As long as queued messages wait for theirs: a busy device takes ten seconds right after a start. */
const PATIENCE_MS = 30_000

interface Copy<Value> {
  /** Grows with each change; the copy with the higher one is the newer. */
  number: number
  value?: Value
}

function parseCopy<Value>(stored: unknown): Copy<Value> {
  const { number, value } = (stored ?? {}) as Copy<Value>
  return Number.isFinite(number) && value && typeof value === 'object' ? { number, value } : { number: 0 }
}

/** Whatever keeps decisions joins here, so that nobody has to name them all. */
const copies = new Set<() => Promise<boolean>>()

/**
 * Settles once the newest decisions are there, of all parts that are loaded by now: nothing may go by them before. A
 * part that comes later asks again.
 */
export async function decisionsRestored(): Promise<void> {
  await Promise.all([...copies].map((restored) => restored()))
}

/**
 * The second copy of decisions that lie in local storage, which forgets its last minute when the browser is killed. A
 * refused device would be trusted again. `read` answers what is there, given the last copy; nothing while it isn't known.
 * `putBack` replaces it, and answers whether local storage has it. `isNeeded`: false while something else keeps them.
 */
export function decisionCopy<Value extends object>(
  name: string,
  read: (copied?: Value) => Value | undefined,
  putBack: (value: Value) => boolean | Promise<boolean>,
  isNeeded = () => true,
) {
  const numberKey = `${name}.number`
  const numberInStorage = () => Number(readItem(numberKey)) || 0
  /** Where it can't be stored, the copy counts as the newer one, and holds the same. */
  const noteNumber = (newest: number) => writeItem(numberKey, String(newest))
  let number = 0
  let restoring: Promise<boolean> | undefined
  let isNewest: boolean | undefined
  let waiting: Promise<boolean> | undefined
  let written = Promise.resolve(true)

  async function takeNewer(numberAtStart: number): Promise<boolean> {
    let copy: Copy<Value> = { number: 0 }
    try {
      const reading = changeRecord(name, (stored) => void (copy = parseCopy(stored)))
      await withTimeout(reading, PATIENCE_MS, 'no answer')
      number = Math.max(number, copy.number, numberAtStart)
      // Without the number, what an older version of the program decides next would be undone at the next start.
      if (copy.value && copy.number > numberAtStart && (await putBack(copy.value))) noteNumber(number)
      // The page that decided last was closed before its copy was made.
      else if (copy.number < numberAtStart) waiting ??= written = write()
      return true
    } catch (error) {
      log.warn('settings', 'decisions not compared with their second copy', { name, error })
      return false
    }
  }

  /** Settles once local storage has the newest decisions. False: nobody knows, and what it has counts. */
  const restored = (): Promise<boolean> =>
    (restoring ??= takeNewer(numberInStorage()).then((isKnown) => (isNewest = isKnown)))
  const restoredIfNeeded = () => (isNeeded() ? restored() : Promise.resolve(true))
  copies.add(restoredIfNeeded)

  /** What changes before the first look at the copy must not replace a newer one. */
  async function write(): Promise<boolean> {
    await restored()
    waiting = undefined
    try {
      const writing = changeRecord(
        name,
        (stored) => {
          const copied = parseCopy<Value>(stored)
          const value = read(copied.value)
          return value && { number: Math.max(number, copied.number), value }
        },
        'strict',
      )
      await withTimeout(writing, PATIENCE_MS, 'no answer')
      return true
    } catch (error) {
      log.warn('settings', 'decisions have no second copy', { name, error })
      return false
    }
  }

  return {
    /** `decisionsRestored` for this copy alone. */
    restored: restoredIfNeeded,
    /** Whether local storage has the newest decisions; undefined until that was looked at. */
    isNewest: () => isNewest,
    /** To be called after each change. */
    save(isInStorage: boolean): void {
      waiting ??= written = write()
      number = Math.max(number, numberInStorage()) + 1
      if (isInStorage) noteNumber(number)
    },
    /** Whether the database has the last change. */
    kept: (): Promise<boolean> => written,
  }
}

/** The same for decisions in items of their own, whose keys begin alike. `putBack` gets each that is another one now. */
export const itemsCopy = (name: string, keyPrefix: string, putBack: (key: string, text: string) => void) =>
  decisionCopy<Record<string, string>>(
    name,
    () => {
      const keys = Object.keys(localStorage).filter((key) => key.startsWith(keyPrefix))
      return Object.fromEntries(keys.map((key) => [key, localStorage.getItem(key) ?? '']))
    },
    (items) => {
      for (const [key, text] of Object.entries(items)) if (localStorage.getItem(key) !== text) putBack(key, text)
      return true
    },
  )

/**
 * Such items for decisions that must hold where local storage is full, too: what it refuses lies in memory and in the
 * second copy until there is room. Neither call fails. Nothing is ever taken out, since the copy would bring it back: write
 * what stands for nothing.
 */
export function keptItems(name: string, keyPrefix: string, onRestored: (key: string) => void = () => {}) {
  /** What was decided on this page is newer than any copy. */
  const decided = new Set<string>()
  const copy = decisionCopy<Record<string, string>>(
    name,
    () => Object.fromEntries(itemKeys(keyPrefix).map((key) => [key, readItem(key) ?? ''])),
    (items) => {
      const newer = Object.entries(items).filter(([key, text]) => !decided.has(key) && readItem(key) !== text)
      for (const [key, text] of newer) takeHeldItem(key, text)
      const isStored = storeHeldItems(keyPrefix)
      for (const [key] of newer) onRestored(key)
      return isStored
    },
  )
  return {
    read: readItem,
    write(key: string, text: string): void {
      decided.add(key)
      holdItem(key, text)
      copy.save(storeHeldItems(keyPrefix))
    },
  }
}
