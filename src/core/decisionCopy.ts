import { log } from '@/core/log/logger'
import { changeRecord } from '@/core/recordDatabase'
import { withTimeout } from '@/core/withTimeout'

/** As long as waiting texts wait for theirs: a busy device takes ten seconds right after a start. */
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

/**
 * The second copy of decisions that lie in local storage, which forgets its last minute when the browser is killed. A
 * refused device would be trusted again. `read` answers what is there, `putBack` replaces it.
 */
export function decisionCopy<Value extends object>(name: string, read: () => Value, putBack: (value: Value) => void) {
  const numberKey = `${name}.number`
  const numberInStorage = (): number => {
    try {
      return Number(localStorage.getItem(numberKey)) || 0
    } catch {
      return 0
    }
  }
  let number = 0
  let restoring: Promise<void> | undefined
  let waiting: Promise<boolean> | undefined
  let written = Promise.resolve(true)

  async function takeNewer(numberAtStart: number): Promise<void> {
    let copy: Copy<Value> = { number: 0 }
    try {
      const reading = changeRecord(name, (stored) => void (copy = parseCopy(stored)))
      await withTimeout(reading, PATIENCE_MS, 'no answer')
      number = Math.max(number, copy.number)
      if (copy.value && copy.number > numberAtStart) putBack(copy.value)
    } catch (error) {
      log.warn('settings', 'decisions not compared with their second copy', { name, error })
    }
  }

  /** Settles once local storage has the newest decisions. Without an answer, what it has counts. */
  const restored = (): Promise<void> => (restoring ??= takeNewer(numberInStorage()))

  /** What changes before the first look at the copy must not replace a newer one. */
  async function write(): Promise<boolean> {
    await restored()
    waiting = undefined
    try {
      const writing = changeRecord(name, (stored) => ({
        number: Math.max(number, parseCopy(stored).number),
        value: read(),
      }))
      await withTimeout(writing, PATIENCE_MS, 'no answer')
      return true
    } catch (error) {
      log.warn('settings', 'decisions have no second copy', { name, error })
      return false
    }
  }

  return {
    restored,
    /** To be called after each change. */
    save(isInStorage: boolean): void {
      waiting ??= written = write()
      number = Math.max(number, numberInStorage()) + 1
      try {
        if (isInStorage) localStorage.setItem(numberKey, String(number))
      } catch {
        // The copy then counts as the newer one, and holds the same.
      }
    },
    /** Whether the database has the last change. */
    kept: (): Promise<boolean> => written,
  }
}
