import { fromBase64, toBase64, type Bytes } from '@/core/bytes'
import type { OmemoSnapshot } from '@/crypto/worker/protocol'

/** The bytes of a text in the one form that encoding gives; none for every other value. */
function canonicalBytes(value: unknown): Bytes | undefined {
  if (typeof value !== 'string') return undefined
  try {
    const bytes = fromBase64(value)
    return toBase64(bytes) === value ? bytes : undefined
  } catch {
    return undefined
  }
}

const keyPairOf = (snapshot: OmemoSnapshot): { pubKey?: unknown; privKey?: unknown } => {
  const pair = snapshot.identityKeyPair
  return pair && typeof pair === 'object' && !Array.isArray(pair) ? pair : {}
}

/** Whether a value is a key state with a usable identity. Nothing else is ever stored or installed. */
export function snapshotHasIdentity(value: unknown): value is OmemoSnapshot {
  if (!value || typeof value !== 'object') return false
  const { pubKey, privKey } = keyPairOf(value as OmemoSnapshot)
  const publicKey = canonicalBytes(pubKey)
  return (
    canonicalBytes(privKey)?.length === 32 &&
    (publicKey?.length === 32 || (publicKey?.length === 33 && publicKey[0] === 5))
  )
}

export function hasDeviceIdentity(value: unknown): value is OmemoSnapshot & { deviceId: number } {
  if (!snapshotHasIdentity(value)) return false
  const { deviceId } = value
  return Number.isSafeInteger(deviceId) && Number(deviceId) >= 1 && Number(deviceId) <= 0x7fffffff
}

/** How often the snapshot's line was saved: the higher number is the newer copy. */
export function snapshotSeq(snapshot: OmemoSnapshot | null | undefined): number {
  const seq = snapshot?.__seq
  return Number.isSafeInteger(seq) && Number(seq) >= 0 ? Number(seq) : 0
}

export function sameIdentity(a: OmemoSnapshot, b: OmemoSnapshot): boolean {
  const [keysA, keysB] = [keyPairOf(a), keyPairOf(b)]
  const bothNumbered = typeof a.deviceId === 'number' && typeof b.deviceId === 'number'
  return (
    keysA.pubKey === keysB.pubKey && keysA.privKey === keysB.privKey && (!bothNumbered || a.deviceId === b.deviceId)
  )
}
