import { bareJid } from '@/core/jid'
import { isRecord, parseJson } from '@/core/json'
import { keepItem } from '@/core/keptStorage'
import { useSession } from '@/core/session/sessionStore'
import { writeItem } from '@/core/storedItem'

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

/** What a full storage refused lasts for this run. */
const unwritten = new Map<string, string>()

export function readOwnerValue(key: string): string | null {
  const scoped = ownerScopedKey(key)
  if (!scoped) return null
  const kept = unwritten.get(scoped)
  if (kept !== undefined) return kept
  try {
    const own = localStorage.getItem(scoped)
    const shared = own === null ? localStorage.getItem(key) : null
    if (shared === null) return own
    localStorage.setItem(scoped, shared)
    localStorage.removeItem(key)
    return shared
  } catch {
    return null
  }
}

export function writeOwnerValue(key: string, text: string): void {
  const scoped = ownerScopedKey(key)
  if (!scoped) return
  if (!keepItem(scoped, text)) return void unwritten.set(scoped, text)
  unwritten.delete(scoped)
  writeItem(key, null)
}

export function removeOwnerValue(key: string): void {
  const scoped = ownerScopedKey(key)
  if (scoped) unwritten.delete(scoped)
  if (scoped) keepItem(scoped, null)
  writeItem(key, null)
}

/** A stored record; nothing when it is none. */
export function parseRecord(text: string | null): Record<string, unknown> | undefined {
  const value = parseJson(text ?? '')
  return isRecord(value) ? value : undefined
}
