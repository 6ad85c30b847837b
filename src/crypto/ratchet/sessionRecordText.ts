import { fromBinaryString, toBinaryString, type Bytes } from '@/core/bytes'
import type { RatchetKeyStore } from './keyStore'
import { legacyOmemoProfile } from './legacyProfile'
import { SessionRecord, type Chain, type SessionState } from './sessionRecord'
import { isRecord, recordOf } from '@/core/json'

/*
 * The stored form is JSON with one character per byte, and a session's chains lie beside its own fields. Stored keys and
 * backups depend on it.
 */
const VERSION = 'v2'

type Json = Record<string, unknown>

export function serializeRecord({ sessions: stored, readUpTo }: SessionRecord): string {
  const sessions = Object.fromEntries(
    Array.from(stored, ([key, { chains, ...session }]) => [
      key,
      {
        ...session,
        ...Object.fromEntries(
          Array.from(chains, ([ratchetKey, chain]) => [
            ratchetKey,
            { ...chain, messageKeys: Object.fromEntries(chain.messageKeys) },
          ]),
        ),
      },
    ]),
  )
  return JSON.stringify({ sessions, readUpTo, version: VERSION }, (_key, value: unknown) =>
    value instanceof Uint8Array ? toBinaryString(value) : value,
  )
}

const bytes = (value: unknown): Bytes => fromBinaryString(typeof value === 'string' ? value : '')
const number = (value: unknown): number => (typeof value === 'number' ? value : 0)

/** Reads every older form too: "v1" and records without a version kept the registration id once, beside the sessions. */
export function deserializeRecord(text: string): SessionRecord {
  const record: unknown = JSON.parse(text)
  if (!isRecord(record) || !isRecord(record.sessions)) throw new Error('Error deserializing SessionRecord')
  const { sessions: stored, version, registrationId } = record
  if (version !== undefined && version !== 'v1' && version !== VERSION) throw new Error('Error migrating SessionRecord')
  const sessions = new Map<string, SessionState>()
  for (const [key, fields] of Object.entries(stored)) {
    const session = readSession({ registrationId, ...recordOf(fields) })
    if (session) sessions.set(key, session)
  }
  return new SessionRecord(sessions, number(record.readUpTo))
}

/** The device's stored record; none when there is no session with it yet. */
export function loadRecord(store: RatchetKeyStore, address: string): SessionRecord | undefined {
  const text = store.loadSession(address)
  return text === undefined ? undefined : deserializeRecord(text)
}

function readSession(stored: Json): SessionState | undefined {
  const { currentRatchet: ratchet, indexInfo, pendingPreKey: pending } = stored
  if (!isRecord(ratchet) || !isRecord(indexInfo)) {
    console.debug(`Skipping corrupted session state: missing ${isRecord(ratchet) ? 'indexInfo' : 'currentRatchet'}`)
    return undefined
  }
  const keyPair = recordOf(ratchet.ephemeralKeyPair)
  const chains = new Map<string, Chain>()
  for (const [key, value] of Object.entries(stored)) {
    const chain = readChain(value)
    if (chain) chains.set(key, chain)
  }
  return {
    registrationId: typeof stored.registrationId === 'number' ? stored.registrationId : undefined,
    protocolVersion: typeof stored.protocolVersion === 'string' ? stored.protocolVersion : legacyOmemoProfile.version,
    currentRatchet: {
      rootKey: bytes(ratchet.rootKey),
      lastRemoteEphemeralKey: bytes(ratchet.lastRemoteEphemeralKey),
      previousCounter: number(ratchet.previousCounter),
      ephemeralKeyPair: { pubKey: bytes(keyPair.pubKey), privKey: bytes(keyPair.privKey) },
    },
    indexInfo: {
      baseKey: bytes(indexInfo.baseKey),
      baseKeyType: indexInfo.baseKeyType === 1 ? 1 : 2,
      closed: number(indexInfo.closed),
      remoteIdentityKey: bytes(indexInfo.remoteIdentityKey),
    },
    oldRatchetList: (Array.isArray(stored.oldRatchetList) ? stored.oldRatchetList : []).map((entry: unknown) => ({
      added: number(recordOf(entry).added),
      ephemeralKey: bytes(recordOf(entry).ephemeralKey),
    })),
    pendingPreKey:
      isRecord(pending) && typeof pending.baseKey === 'string'
        ? {
            signedKeyId: number(pending.signedKeyId),
            baseKey: bytes(pending.baseKey),
            preKeyId: typeof pending.preKeyId === 'number' ? pending.preKeyId : undefined,
          }
        : undefined,
    beside: typeof stored.beside === 'string' ? stored.beside : undefined,
    begunInPassing: typeof stored.begunInPassing === 'number' ? stored.begunInPassing : undefined,
    isAwaited: stored.isAwaited === true || undefined,
    chains,
  }
}

function readChain(stored: unknown): Chain | undefined {
  if (!isRecord(stored) || !isRecord(stored.messageKeys) || !isRecord(stored.chainKey) || !stored.chainType)
    return undefined
  const { counter, key } = stored.chainKey
  return {
    chainType: stored.chainType === 1 ? 1 : 2,
    chainKey: { counter: number(counter), key: typeof key === 'string' ? bytes(key) : undefined },
    messageKeys: new Map(Object.entries(stored.messageKeys).map(([at, seed]) => [Number(at), bytes(seed)])),
  }
}
