import { recordOf } from '@/core/json'
import { parseItem } from '@/core/storedItem'

const LONGEST_JID = 320

/** The bare, lower-case form under which Link stores people; none for anything that isn't an address. */
export function storedJid(value: unknown): string | undefined {
  if (typeof value !== 'string') return undefined
  const jid = value.split('/', 1)[0]!.trim().toLowerCase()
  return jid.length <= LONGEST_JID && /^[^@\s\p{C}]+@[^@\s\p{C}]+$/u.test(jid) ? jid : undefined
}

/** A device as it is stored: nine digits, whatever they are. */
export const isLinkNumber = (value: unknown): value is string => typeof value === 'string' && /^\d{9}$/.test(value)

/** What a stored record holds, by name; nothing when it is missing or damaged. */
export function readStoredEntries(key: string): Map<string, unknown> {
  return new Map(Object.entries(recordOf(parseItem(key))))
}
