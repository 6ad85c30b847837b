import type { Bytes } from '@/core/bytes'
import type { DeviceRef } from '@/crypto/worker/protocol'
import type { KeyPair } from './curve'

/** What the ratchet reads and writes. Addresses are those of `deviceAddress`. */
export interface RatchetKeyStore {
  getIdentityKeyPair(): KeyPair | undefined
  getLocalRegistrationId(): number | undefined
  /** False when another key is pinned for the device, or the key is malformed. */
  isTrustedIdentity(address: string, key: Bytes): boolean
  /** Pins the key; throws when another one is pinned. */
  saveIdentity(address: string, key: Bytes): void
  /**
   * The one-time prekey for the session that begins with this ratchet key. The base key wouldn't name it: no MAC covers
   * that one, and it has other spellings that agree on the same secrets.
   */
  preKeyFor(id: number, ratchetKey: Bytes): KeyPair | undefined
  /** That session has begun: the prekey is offered no more, and never begins it again. */
  spendPreKey(id: number, ratchetKey: Bytes): void
  loadSignedPreKey(id: number): KeyPair | undefined
  loadSession(address: string): string | undefined
  storeSession(address: string, record: string): void
  /** The key that the next message to the device may take; it lives in memory alone. */
  loadKeyAside(address: string): KeyAside | undefined
  storeKeyAside(address: string, key: KeyAside): void
  /** For good: no failure brings a key back that may have been used. */
  spendKeyAside(address: string): void
}

/** A message key taken ahead. The stored session is past it already, so that a crash can only skip it. */
export interface KeyAside {
  /** The public ratchet key of its sending chain, as a binary string. */
  chain: string
  counter: number
  seed: Bytes
}

/** The name under which a device's session and pinned key are stored. */
export const deviceAddress = ({ jid, deviceId }: DeviceRef): string => `${jid}.${deviceId}`
