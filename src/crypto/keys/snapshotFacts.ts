import { isIdentityKeyPair } from '@/core/platform/identityKeyPair'
import type { OmemoSnapshot } from '@/crypto/worker/protocol'

/** Whether a value is a key state with a usable identity. Nothing else is ever stored or installed. */
export const snapshotHasIdentity = (value: unknown): value is OmemoSnapshot =>
  value !== null && typeof value === 'object' && isIdentityKeyPair((value as OmemoSnapshot).identityKeyPair)

export function hasDeviceIdentity(value: unknown): value is OmemoSnapshot & { deviceId: number } {
  if (!snapshotHasIdentity(value)) return false
  const { deviceId } = value
  return Number.isSafeInteger(deviceId) && Number(deviceId) >= 1 && Number(deviceId) <= 0x7fffffff
}

/** The public identity key; only for a snapshot that has one. */
export const publicKeyOf = (snapshot: OmemoSnapshot): string => (snapshot.identityKeyPair as { pubKey: string }).pubKey

/** Counts the saves of this key state: the higher number is the newer copy. */
export function snapshotSeq(snapshot: OmemoSnapshot | null | undefined): number {
  const seq = snapshot?.__seq
  return Number.isSafeInteger(seq) && Number(seq) >= 0 ? Number(seq) : 0
}

/** Only for two snapshots that have an identity. */
export function sameIdentity(a: OmemoSnapshot, b: OmemoSnapshot): boolean {
  const [keysA, keysB] = [a.identityKeyPair, b.identityKeyPair] as { pubKey: string; privKey: string }[]
  const bothNumbered = typeof a.deviceId === 'number' && typeof b.deviceId === 'number'
  const sameKeys = keysA!.pubKey === keysB!.pubKey && keysA!.privKey === keysB!.privKey
  return sameKeys && (!bothNumbered || a.deviceId === b.deviceId)
}
