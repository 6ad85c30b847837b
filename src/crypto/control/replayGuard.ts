import type { ControlKind } from '@/core/protocol/controlPayload'

const KEPT_MS = 10 * 60_000
const MAX_PER_KIND = 2048

let owner = ''
const seen = new Map<ControlKind, Map<string, number>>()

/**
 * False for an envelope that came before. Each kind has room of its own, so that frequent ones, such as positions,
 * can't block calls.
 */
export function claimNonce(account: string, kind: ControlKind, sender: string, nonce: string): boolean {
  if (account !== owner) seen.clear()
  owner = account
  const now = Date.now()
  const known = seen.get(kind) ?? new Map<string, number>()
  seen.set(kind, known)
  for (const [key, at] of known) {
    if (now - at <= KEPT_MS) break // the oldest come first
    known.delete(key)
  }
  const key = `${sender}:${nonce}`
  if (known.has(key) || known.size >= MAX_PER_KIND) return false
  known.set(key, now)
  return true
}
