import type { ControlKind } from '@/core/protocol/controlPayload'

const KEPT_MS = 10 * 60_000
const MAX_PER_SENDER = 2048

let owner = ''
/** By kind and sender. */
const seen = new Map<string, Map<string, number>>()

/**
 * False for an envelope that came before. Nonces are counted per sender and kind: frequent messages, such as positions,
 * can't block calls, and whoever floods the user silences nobody but himself.
 */
export function claimNonce(account: string, kind: ControlKind, sender: string, nonce: string): boolean {
  if (account !== owner) seen.clear()
  owner = account
  const now = Date.now()
  for (const [key, nonces] of seen) {
    for (const [one, at] of nonces) {
      if (now - at <= KEPT_MS) break // the oldest come first
      nonces.delete(one)
    }
    if (nonces.size === 0) seen.delete(key)
  }
  const key = `${kind}:${sender}`
  const known = seen.get(key) ?? new Map<string, number>()
  if (known.has(nonce) || known.size >= MAX_PER_SENDER) return false
  seen.set(key, known.set(nonce, now))
  return true
}
