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
  /** Keys prepared for the next messages in a session with the device; kept in memory only. */
  loadKeysAside(session: string): KeysAside | undefined
  storeKeysAside(session: string, keys: KeysAside): void
  /** Takes the first of them. Not undone by a failure: a key that may have been used never comes back. */
  spendKeyAside(session: string): void
}

/** Message keys derived ahead. The stored session is past them already, so a crash can only skip them. */
export interface KeysAside {
  /** The public ratchet key of their sending chain, as a binary string. */
  chain: string
  /** That of the chain which followed, while nothing went in it. */
  next?: string
  previousCounter: number
  keys: readonly { counter: number; seed: Bytes }[]
}

/** The name under which a device's session and pinned key are stored. */
export const deviceAddress = ({ jid, deviceId }: DeviceRef): string => `${jid}.${deviceId}`
