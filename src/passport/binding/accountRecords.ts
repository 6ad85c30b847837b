import { bareJid } from '@/core/jid'
import { isRecord, parseJson } from '@/core/json'
import { keepItem, keepItemAnyway } from '@/core/keptStorage'
import { useSession } from '@/core/session/sessionStore'
import { readItem, writeItem } from '@/core/storedItem'

/* What the passport keeps on this device, for each account by itself. Earlier versions kept one record for all. */

export const SESSION = 'tremzor.passport.session'
export const SNAPSHOT = 'tremzor.passport.snapshot'
/** The bound Telegram account, and a wish to bind one. */
export const HANDLE = 'tremzor.passport.telegram'
export const PENDING = 'tremzor.passport.telegramPending'

/** The account that is signed in, as its records are named. */
export function passportOwner(): string | null {
  const owner = bareJid(useSession.getState().jid).trim()
  return owner.includes('@') ? owner : null
}

function ownerScopedKey(key: string): string | null {
  const owner = passportOwner()
  return owner && `${key}:${owner}`
}

export function readOwnerValue(key: string): string | null {
  const scoped = ownerScopedKey(key)
  if (!scoped) return null
  const own = readItem(scoped)
  const shared = own === null ? readItem(key) : null
  if (shared === null || !writeItem(scoped, shared)) return own
  writeItem(key, null)
  return shared
}

export function writeOwnerValue(key: string, text: string): void {
  const scoped = ownerScopedKey(key)
  if (!scoped) return
  keepItemAnyway(scoped, text)
  writeItem(key, null)
}

export function removeOwnerValue(key: string): void {
  const scoped = ownerScopedKey(key)
  if (scoped) keepItem(scoped, null)
  writeItem(key, null)
}

/** A stored record; nothing when it is none. */
export function parseRecord(text: string | null): Record<string, unknown> | undefined {
  const value = parseJson(text ?? '')
  return isRecord(value) ? value : undefined
}
