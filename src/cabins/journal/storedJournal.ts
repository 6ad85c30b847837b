import {
  type CabinDiagnosticsSnapshot,
  emptyCabinDiagnosticsSnapshot,
  sanitizeDiagnosticsSnapshot,
} from '@/cabins/journal/journalFormat'
import { recordOf } from '@/core/json'
import { writeItem } from '@/core/storedItem'

const KEY = 'tremzor.cabin-diagnostics.v1'
const MOST_CHARACTERS = 65_536

/** The whole text; undefined when even without events it is too long. Each event is written out once. */
export function journalText(owner: string, snapshot: CabinDiagnosticsSnapshot): string | undefined {
  const frame = JSON.stringify({ owner, snapshot: { ...snapshot, events: [] } })
  if (frame.length > MOST_CHARACTERS) return undefined
  let room = MOST_CHARACTERS - frame.length + 1 // there is one comma less than events
  const kept: string[] = []
  for (const event of snapshot.events.toReversed()) {
    const text = JSON.stringify(event)
    room -= text.length + 1
    if (room < 0) break
    kept.push(text)
  }
  const [before, after] = frame.split('"events":[]') as [string, string]
  return `${before}"events":[${kept.toReversed().join(',')}]${after}`
}

export const removeStoredJournal = (): void => void writeItem(KEY, null)

/** The oldest events go where there is too much. */
export function writeJournal(owner: string, current: CabinDiagnosticsSnapshot): void {
  const snapshot = sanitizeDiagnosticsSnapshot(current)
  const text = snapshot && journalText(owner, snapshot)
  if (text) writeItem(KEY, text) // if not, the conversation matters more than its journal
}

/** The journal of that owner; any other one is removed. */
export function readStoredJournal(owner: string): CabinDiagnosticsSnapshot | null {
  let stored: unknown
  try {
    const text = localStorage.getItem(KEY)
    if (text === null) return null
    stored = text.length <= MOST_CHARACTERS ? JSON.parse(text) : undefined
  } catch {
    return null // the next one takes its place
  }
  const record = recordOf(stored)
  const snapshot = record.owner === owner ? sanitizeDiagnosticsSnapshot(record.snapshot) : null
  if (!snapshot) removeStoredJournal()
  return snapshot
}

/** For people to read and send on. */
export const journalReport = (snapshot: CabinDiagnosticsSnapshot): string =>
  JSON.stringify(sanitizeDiagnosticsSnapshot(snapshot) ?? emptyCabinDiagnosticsSnapshot(), undefined, 2)
