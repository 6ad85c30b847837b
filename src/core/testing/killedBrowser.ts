import { expect, vi } from 'vitest'

/** Notes what local storage has on the disk. The answer brings that back: whatever came later died with the browser. */
export function localStorageOnDisk(): () => void {
  const items = Object.entries<string>(localStorage)
  return () => {
    localStorage.clear()
    for (const [key, text] of items) localStorage.setItem(key, text)
  }
}

/** Settles when the database has this text in the record. */
export const untilInDatabase = (name: string, text: string): Promise<void> =>
  vi.waitFor(async () => {
    const { changeRecord } = await import('@/core/recordDatabase') // that of the page which is open now
    let record: unknown
    await changeRecord(name, (stored) => void (record = stored))
    expect(JSON.stringify(record)).toContain(text)
  })
