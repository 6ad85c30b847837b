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
   * The one-time prekey for the session that begins with this ratchet key. The base key can't identify the session: no
   * MAC covers it, and it has other encodings that lead to the same secrets.
   */
  preKeyFor(id: number, ratchetKey: Bytes): KeyPair | undefined
  /** The session has begun: its prekey isn't published any more, and never starts that session again. */
  spendPreKey(id: number, ratchetKey: Bytes): void
  loadSignedPreKey(id: number): KeyPair | undefined
  loadSession(address: string): string | undefined
  storeSession(address: string, record: string): void
  /** The key prepared for the next message to the device; kept in memory only. */
  loadKeyAside(address: string): KeyAside | undefined
  storeKeyAside(address: string, key: KeyAside): void
  /** Not undone by a failure: a key that may have been used never comes back. */
  spendKeyAside(address: string): void
}

/** A message key derived ahead. The stored session is past it already, so a crash can only skip it. */
export interface KeyAside {
  /** The public ratchet key of its sending chain, as a binary string. */
  chain: string
  counter: number
  seed: Bytes
}

/** The name under which a device's session and pinned key are stored. */
export const deviceAddress = ({ jid, deviceId }: DeviceRef): string => `${jid}.${deviceId}`
