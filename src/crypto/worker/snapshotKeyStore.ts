import { fromBase64, toBase64, type Bytes } from '@/core/bytes'
import { KEY_TYPE, type KeyPair } from '@/crypto/ratchet/curve'
import type { KeysAside, RatchetKeyStore } from '@/crypto/ratchet/keyStore'
import { equalBytes } from '@/crypto/ratchet/primitives'
import type { OmemoSnapshot } from './protocol'

/** The 32 bytes of a public key, with or without its type byte; none when it is malformed. */
function keyCore(key: Bytes | undefined): Bytes | undefined {
  if (key?.length === 33 && key[0] === KEY_TYPE) return key.subarray(1)
  return key?.length === 32 ? key : undefined
}

const keyPairRecord = ({ pubKey, privKey }: KeyPair) => ({ pubKey: toBase64(pubKey), privKey: toBase64(privKey) })

function readKeyPair(record: unknown): KeyPair | undefined {
  if (!record) return undefined
  const { pubKey, privKey } = record as { pubKey?: string; privKey?: string }
  return { pubKey: fromBase64(pubKey ?? ''), privKey: fromBase64(privKey ?? '') }
}

/**
 * Senders choose among the published prekeys without knowing of each other, and a group message isn't sent again. So a
 * used prekey still decrypts other senders' first messages for as long as a new device usually waits to be confirmed.
 */
const SPENT_PREKEY_MS = 60 * 24 * 60 * 60 * 1000
const SPENT_PREKEY = 'spentPreKey:'

interface SpentPreKey {
  pubKey: string
  privKey: string
  /** When it was first used. */
  at: number
  /** The first ratchet key of each session that it started: a replayed first message must not reset its session. */
  ratchetKeys: string[]
}

/** The only owner of the account's key state inside the worker. */
export class SnapshotKeyStore implements RatchetKeyStore {
  private snapshot: OmemoSnapshot = {}
  private undoSteps: (() => void)[] = []
  private readonly keysAside = new Map<string, KeysAside>()

  loadSnapshot(snapshot: OmemoSnapshot): void {
    this.keysAside.clear() // these keys may be older than what was taken from them
    const before = this.snapshot
    this.onRollback(() => (this.snapshot = before))
    // "devices:" keys are leftovers of an older form
    this.snapshot = Object.fromEntries(Object.entries(snapshot).filter(([key]) => !key.startsWith('devices:')))
  }

  dumpSnapshot(): OmemoSnapshot {
    return { ...this.snapshot }
  }

  /** Runs one operation. When it fails, everything that it changed here is as before. */
  async rollbackOnFailure<T>(operation: () => T | Promise<T>): Promise<T> {
    this.undoSteps = []
    try {
      return await operation()
    } catch (error) {
      for (const undo of this.undoSteps.toReversed()) undo()
      throw error
    }
  }

  /** Whether the last operation changed anything. */
  get changed(): boolean {
    return this.undoSteps.length > 0
  }

  /** For whoever changes a stored value in place. */
  onRollback(undo: () => void): void {
    this.undoSteps.push(undo)
  }

  get(key: string): unknown {
    return this.snapshot[key]
  }

  put(key: string, value: unknown): void {
    const { snapshot } = this
    const before = snapshot[key]
    if (before === value) return
    this.onRollback(() => (before === undefined ? delete snapshot[key] : (snapshot[key] = before)))
    snapshot[key] = value
  }

  remove(key: string): void {
    const { snapshot } = this
    const before = snapshot[key]
    if (before === undefined) return
    this.onRollback(() => (snapshot[key] = before))
    delete snapshot[key]
  }

  keys(): string[] {
    return Object.keys(this.snapshot)
  }

  isTrustedIdentity(address: string, key: Bytes): boolean {
    const core = keyCore(key)
    const pinned = this.loadIdentityKey(address)
    if (!core || !pinned) return core !== undefined
    const pinnedCore = keyCore(pinned)
    return pinnedCore !== undefined && equalBytes(core, pinnedCore)
  }

  loadIdentityKey(address: string): Bytes | undefined {
    const pinned = this.get(`identity:${address}`)
    return typeof pinned === 'string' ? fromBase64(pinned) : undefined
  }

  saveIdentity(address: string, key: Bytes): void {
    if (!this.isTrustedIdentity(address, key)) throw new Error('OMEMO_IDENTITY_CHANGED: known device key changed')
    this.put(`identity:${address}`, toBase64(key))
  }

  removeIdentity = (address: string): void => this.remove(`identity:${address}`)

  loadPreKey = (id: number): KeyPair | undefined => readKeyPair(this.get(`prekey:${id}`))
  storePreKey = (id: number, keyPair: KeyPair): void => this.put(`prekey:${id}`, keyPairRecord(keyPair))

  preKeyFor(id: number, ratchetKey: Bytes): KeyPair | undefined {
    const spent = this.spentPreKey(id)
    return spent && !spent.ratchetKeys.includes(toBase64(ratchetKey)) ? readKeyPair(spent) : this.loadPreKey(id)
  }

  spendPreKey(id: number, ratchetKey: Bytes): void {
    const unused = this.loadPreKey(id)
    const spent = unused ? { ...keyPairRecord(unused), at: Date.now(), ratchetKeys: [] } : this.spentPreKey(id)
    if (spent) this.put(SPENT_PREKEY + id, { ...spent, ratchetKeys: [...spent.ratchetKeys, toBase64(ratchetKey)] })
    this.remove(`prekey:${id}`)
  }

  forgetOldSpentPreKeys(): void {
    for (const key of this.keys())
      if (key.startsWith(SPENT_PREKEY) && !this.spentPreKey(Number(key.slice(SPENT_PREKEY.length)))) this.remove(key)
  }

  private spentPreKey(id: number): SpentPreKey | undefined {
    const spent = this.get(SPENT_PREKEY + id) as SpentPreKey | undefined
    return spent && Array.isArray(spent.ratchetKeys) && Date.now() - spent.at < SPENT_PREKEY_MS ? spent : undefined
  }

  loadSignedPreKey = (id: number): KeyPair | undefined => readKeyPair(this.get(`signedPreKey:${id}`))
  storeSignedPreKey = (id: number, keyPair: KeyPair): void => this.put(`signedPreKey:${id}`, keyPairRecord(keyPair))

  loadSession(address: string): string | undefined {
    const record = this.get(`session:${address}`)
    return typeof record === 'string' ? record : undefined
  }
  storeSession = (address: string, record: string): void => this.put(`session:${address}`, record)
  removeSession = (address: string): void => this.remove(`session:${address}`)

  loadKeysAside = (session: string): KeysAside | undefined => this.keysAside.get(session)
  storeKeysAside(session: string, keys: KeysAside): void {
    this.onRollback(() => this.keysAside.delete(session))
    this.keysAside.set(session, keys)
  }
  spendKeyAside(session: string): void {
    const aside = this.keysAside.get(session)
    if (aside && aside.keys.length > 1) this.keysAside.set(session, { ...aside, keys: aside.keys.slice(1) })
    else this.keysAside.delete(session)
  }

  getIdentityKeyPair = (): KeyPair | undefined => readKeyPair(this.get('identityKeyPair'))
  storeIdentityKeyPair = (keyPair: KeyPair): void => this.put('identityKeyPair', keyPairRecord(keyPair))

  getLocalRegistrationId(): number | undefined {
    const id = this.get('registrationId')
    return typeof id === 'number' ? id : undefined
  }
}
