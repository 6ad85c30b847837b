import { bareJid } from '@/core/jid'
import { log } from '@/core/log/logger'
import { fingerprintFromPubB64 } from '@/crypto/trust/fingerprint'
import type {
  OmemoSnapshot,
  OpenedPayload,
  PeerBundle,
  PinnedIdentity,
  PublicBundle,
  ReceivedPayload,
  WrappedKey,
} from '@/crypto/worker/protocol'
import { commitSnapshot, commitWorkerDump, ensureWorkerAccount } from './accountKeys'
import { runWorkerOperation, workerRequest } from './workerClient'

/*
 * What the program can ask of the crypto worker. Each operation waits for the earlier ones, works with the keys of the
 * account that it names, and answers only once everything that it changed is saved. It fails with the worker's error
 * text, and with "OMEMO worker operation was cancelled" when the worker was reset meanwhile.
 */

const PING_TIMEOUT_MS = 5000

function withAccount<T>(account: string, operation: (account: string) => Promise<T>): Promise<T> {
  const owner = bareJid(account)
  return runWorkerOperation(async () => {
    await ensureWorkerAccount(owner)
    return operation(owner)
  })
}

/** Saves the state that came with a result and answers the rest. */
async function committed<R extends { snapshot?: OmemoSnapshot }>(
  account: string,
  { snapshot, ...result }: R,
): Promise<Omit<R, 'snapshot'>> {
  if (snapshot) await commitSnapshot(account, snapshot)
  return result
}

/** Whether the worker answers within 5 s; never throws. */
export async function workerPing(): Promise<boolean> {
  try {
    return (await runWorkerOperation(() => workerRequest({ op: 'ping' }, PING_TIMEOUT_MS))) === 'pong'
  } catch {
    return false
  }
}

/** Puts the account's keys into the worker; throws when they exist but can't be read. */
export const workerLoadAccount = (account: string): Promise<void> => withAccount(account, async () => {})

/** Creates the account's keys on first use and tops the one-time prekeys up. */
export const workerEnsureIdentity = (account: string): Promise<{ deviceId: number; registrationId: number }> =>
  withAccount(account, async (owner) => {
    const ids = await workerRequest({ op: 'ensureIdentity' })
    await commitWorkerDump(owner)
    log.info('omemo', 'identity ensure done', { account: owner, ...ids })
    return ids
  })

/** This device's public keys with 20 unused one-time prekeys, ready to be published. */
export const workerGetPublicBundle = (account: string): Promise<PublicBundle> =>
  withAccount(account, async (owner) => {
    const bundle = await workerRequest({ op: 'getPublicBundle' })
    await commitWorkerDump(owner)
    return bundle
  })

/** Starts a session with a device from its bundle. An open session stays unless `refresh` is set. */
export const workerProcessPreKey = (
  account: string,
  jid: string,
  deviceId: number,
  bundle: PeerBundle,
  refresh = false,
): Promise<void> =>
  withAccount(account, async (owner) => {
    const snapshot = await workerRequest({ op: 'processPreKey', jid, deviceId, bundle, refresh })
    await committed(owner, { snapshot })
  })

/** Whether a message can be encrypted for the device at once. */
export const workerHasSession = (account: string, jid: string, deviceId: number): Promise<boolean> =>
  withAccount(account, () => workerRequest({ op: 'hasSession', jid, deviceId }))

/** Wraps a payload key for one device. For all devices of a message use `workerBatch`. */
export const workerEncryptKey = (account: string, jid: string, deviceId: number, keyB64: string): Promise<WrappedKey> =>
  withAccount(account, async (owner) =>
    committed(owner, await workerRequest({ op: 'encryptKey', jid, deviceId, keyB64 })),
  )

/** Unwraps a key that came without a payload. */
export const workerDecryptKey = (
  account: string,
  jid: string,
  deviceId: number,
  bodyB64: string,
  prekey: boolean,
): Promise<string> =>
  withAccount(account, async (owner) => {
    const reply = await workerRequest({ op: 'decryptKey', jid, deviceId, bodyB64, prekey })
    return (await committed(owner, reply)).keyB64
  })

/** Unwraps a key-exchange message on a new session; the device's older sessions go only when that succeeds. */
export const workerDecryptPreKeyFresh = (
  account: string,
  jid: string,
  deviceId: number,
  bodyB64: string,
): Promise<string> =>
  withAccount(account, async (owner) => {
    const reply = await workerRequest({ op: 'decryptPreKeyFresh', jid, deviceId, bodyB64 })
    return (await committed(owner, reply)).keyB64
  })

/** Opens a message and keeps its key in the payload-key cache under `payload.hash`; a failure uses no key up. */
export const workerDecryptPayload = (
  account: string,
  jid: string,
  deviceId: number,
  bodyB64: string,
  prekey: boolean,
  payload: ReceivedPayload,
  fresh = false,
): Promise<OpenedPayload> =>
  withAccount(account, async (owner) =>
    committed(owner, await workerRequest({ op: 'decryptPayload', jid, deviceId, bodyB64, prekey, payload, fresh })),
  )

/** Forgets all sessions with a device; its pinned identity key stays. */
export const workerRemoveSession = (account: string, jid: string, deviceId: number): Promise<void> =>
  withAccount(account, async (owner) => {
    await committed(owner, { snapshot: await workerRequest({ op: 'removeSession', jid, deviceId }) })
  })

/** The key of a message that was opened or sent before. */
export const workerGetCachedPayloadKey = (account: string, hash: string): Promise<string | null> =>
  withAccount(account, () => workerRequest({ op: 'getCachedPayloadKey', hash }))

/** Keeps the key of an own message, so that this device can read it again. */
export const workerCachePayloadKey = (account: string, hash: string, keyB64: string): Promise<void> =>
  withAccount(account, async (owner) => {
    await committed(owner, { snapshot: await workerRequest({ op: 'putCachedPayloadKey', hash, keyB64 }) })
  })

/** The identity key that the worker insists on for a device, base64. */
export const workerGetPinnedIdentity = (account: string, jid: string, deviceId: number): Promise<string | null> =>
  withAccount(account, () => workerRequest({ op: 'getPinnedIdentity', jid, deviceId }))

export const workerGetPinnedIdentities = (account: string, jid: string): Promise<PinnedIdentity[]> =>
  withAccount(account, () => workerRequest({ op: 'getPinnedIdentities', jid }))

/** This device's id and fingerprint; nothing before it has keys. */
export const workerGetFingerprint = (account: string): Promise<{ deviceId: number; fingerprint: string } | null> =>
  withAccount(account, async () => {
    const { identityKeyPair, deviceId } = await workerRequest({ op: 'dumpSnapshot' })
    const { pubKey } = (identityKeyPair ?? {}) as { pubKey?: string }
    return pubKey && typeof deviceId === 'number' ? { deviceId, fingerprint: fingerprintFromPubB64(pubKey) } : null
  })

/** The key operations that can be done several at a time. They change the worker's memory; the batch saves it. */
export interface KeyBatch {
  encryptKey(jid: string, deviceId: number, keyB64: string): Promise<WrappedKey>
  decryptPayload(
    jid: string,
    deviceId: number,
    bodyB64: string,
    prekey: boolean,
    payload: ReceivedPayload,
  ): Promise<OpenedPayload>
  getCachedPayloadKey(hash: string): Promise<string | null>
  cachePayloadKey(hash: string, keyB64: string): Promise<void>
}

/**
 * Does many key operations as one and saves their changes once, before it answers, also when `work` throws. One failed
 * key operation leaves the others standing. `work` must not wait for any other operation of this file: it would wait for
 * ever.
 */
export const workerBatch = <T>(account: string, work: (keys: KeyBatch) => Promise<T>): Promise<T> =>
  withAccount(account, async (owner) => {
    let changed = false
    const change = async <R>(request: Promise<R>): Promise<R> => {
      const result = await request
      changed = true
      return result
    }
    try {
      return await work({
        encryptKey: (jid, deviceId, keyB64) =>
          change(workerRequest({ op: 'encryptKey', batch: true, jid, deviceId, keyB64 })),
        decryptPayload: (jid, deviceId, bodyB64, prekey, payload) =>
          change(
            workerRequest({
              op: 'decryptPayload',
              batch: true,
              jid,
              deviceId,
              bodyB64,
              prekey,
              payload,
              fresh: false,
            }),
          ),
        getCachedPayloadKey: (hash) => workerRequest({ op: 'getCachedPayloadKey', hash }),
        cachePayloadKey: async (hash, keyB64) => {
          await change(workerRequest({ op: 'putCachedPayloadKey', batch: true, hash, keyB64 }))
        },
      })
    } finally {
      if (changed) await commitWorkerDump(owner)
    }
  })
