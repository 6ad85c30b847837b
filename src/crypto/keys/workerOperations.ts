import { beforeNow } from '@/core/serverTime'
import { log } from '@/core/log/logger'
import { trustKey } from '@/crypto/trust/deviceTrust'
import { fingerprintFromPubB64 } from '@/crypto/trust/fingerprint'
import { storedFingerprint } from '@/crypto/trust/trustMap'
import type {
  CachedPayloadKey,
  MissingSession,
  OmemoSnapshot,
  OpenedPayload,
  Passing,
  PeerBundle,
  PinnedIdentity,
  PublicBundle,
  ReceivedPayload,
  WrappedKey,
} from '@/crypto/worker/protocol'
import { forgetUnfinishedRestore } from './accountKeys'
import { changeKeys, withAccountKeys } from './keyChanges'
import { runWorkerOperation, workerRequest } from './workerClient'

/*
 * What the program can ask of the crypto worker. Each operation works with the keys of the account that it names and
 * answers only once everything that it changed is saved. It fails with the worker's error text, and with "OMEMO worker
 * operation was cancelled" when the worker was reset meanwhile.
 */

const PING_TIMEOUT_MS = 5000

/**
 * Read when the worker is asked, not when the message is queued: an earlier message may pin the device's key meanwhile.
 */
const fingerprintOf = (jid: string, deviceId: number) => storedFingerprint(trustKey(jid, deviceId))

/** Whether the worker answers within 5 s; never throws. */
export async function workerPing(): Promise<boolean> {
  try {
    return (await runWorkerOperation(() => workerRequest({ op: 'ping' }, PING_TIMEOUT_MS))) === 'pong'
  } catch {
    return false
  }
}

/** Puts the account's keys into the worker; throws when they exist but can't be read. */
export const workerLoadAccount = (account: string): Promise<void> => withAccountKeys(account, async () => {})

/** Creates the account's keys on first use and tops the one-time prekeys up. */
export async function workerEnsureIdentity(account: string): Promise<{ deviceId: number; registrationId: number }> {
  const ids = await changeKeys(account, () => workerRequest({ op: 'ensureIdentity' }))
  log.info('omemo', 'identity ensure done', { account, ...ids })
  return ids
}

/** This device's public keys with 20 unused one-time prekeys, ready to be published. */
export const workerGetPublicBundle = (account: string): Promise<PublicBundle> =>
  changeKeys(account, () => workerRequest({ op: 'getPublicBundle' }))

/**
 * Starts a session with a device from its bundle. An open session stays unless `refresh` is set. `passing`: the new one
 * goes beside it, for messages that nobody stores.
 */
export const workerProcessPreKey = (
  account: string,
  jid: string,
  deviceId: number,
  bundle: PeerBundle,
  { refresh = false, passing = false } = {},
): Promise<void> =>
  changeKeys(account, () =>
    workerRequest({ op: 'processPreKey', jid, deviceId, bundle, refresh, passing, begunAt: beforeNow() }),
  )

/** Ends all sessions that send: each person's next message begins a new one. What comes in the old ones is still read. */
export const workerEndSessions = (account: string): Promise<void> =>
  changeKeys(account, () => workerRequest({ op: 'endSessions' }))

/** Whether a message can be encrypted for the device at once. */
export const workerHasSession = (account: string, jid: string, deviceId: number): Promise<boolean> =>
  withAccountKeys(account, () => workerRequest({ op: 'hasSession', jid, deviceId }))

/** Which session should begin before a message is encrypted for the device. */
export const workerMissingSession = (
  account: string,
  jid: string,
  deviceId: number,
  passing: boolean,
): Promise<MissingSession | null> =>
  withAccountKeys(account, () => workerRequest({ op: 'missingSession', jid, deviceId, passing }))

/** Unwraps a key that came without a payload. */
export const workerDecryptKey = (
  account: string,
  jid: string,
  deviceId: number,
  bodyB64: string,
  prekey: boolean,
  sentAt?: number,
): Promise<string> =>
  changeKeys(account, () => {
    const knownFingerprint = fingerprintOf(jid, deviceId)
    return workerRequest({ op: 'decryptKey', jid, deviceId, bodyB64, prekey, sentAt, knownFingerprint })
  })

/** Unwraps a key-exchange message on a new session; the device's older sessions go only when that succeeds. */
export const workerDecryptPreKeyFresh = (
  account: string,
  jid: string,
  deviceId: number,
  bodyB64: string,
): Promise<string> =>
  changeKeys(account, () => {
    const knownFingerprint = fingerprintOf(jid, deviceId)
    return workerRequest({ op: 'decryptPreKeyFresh', jid, deviceId, bodyB64, knownFingerprint })
  })

/** Forgets the pinned key too: the device is then met anew. */
export const workerForgetDevice = (account: string, jid: string, deviceId: number): Promise<void> =>
  changeKeys(account, () => workerRequest({ op: 'forgetDevice', jid, deviceId }))

/** The key of a message that was decrypted or sent before. */
export const workerGetCachedPayloadKey = (account: string, hash: string): Promise<CachedPayloadKey | null> =>
  withAccountKeys(account, () => workerRequest({ op: 'getCachedPayloadKey', hash }))

export const workerGetPinnedIdentities = (account: string, jid: string): Promise<PinnedIdentity[]> =>
  withAccountKeys(account, () => workerRequest({ op: 'getPinnedIdentities', jid }))

/** Nothing is left to do of `unfinishedRestore`. */
export const workerRestoreDone = (account: string): Promise<void> =>
  changeKeys(account, () => workerRequest({ op: 'restoreDone' }).then(forgetUnfinishedRestore))

/** The part of the account's keys that makes this device; empty before it has keys. */
export const workerGetIdentity = (account: string): Promise<OmemoSnapshot> =>
  withAccountKeys(account, () => workerRequest({ op: 'getIdentity' }))

/** This device's id and fingerprint; nothing before it has keys. */
export async function workerGetFingerprint(account: string): Promise<{ deviceId: number; fingerprint: string } | null> {
  const { identityKeyPair, deviceId } = await workerGetIdentity(account)
  const { pubKey } = (identityKeyPair ?? {}) as { pubKey?: string }
  return pubKey && typeof deviceId === 'number' ? { deviceId, fingerprint: fingerprintFromPubB64(pubKey) } : null
}

/** What can be done several times in one change. */
const keyRequests = {
  /** Wraps a payload key for one device. */
  encryptKey: (jid: string, deviceId: number, keyB64: string, passing: Passing = false): Promise<WrappedKey> =>
    workerRequest({ op: 'encryptKey', jid, deviceId, keyB64, passing }),

  /** Derives the next message keys for these people's devices ahead, so that sending needn't wait for a save. */
  prepareNext: (jids: readonly string[]): Promise<void> => workerRequest({ op: 'prepareNext', jids }),

  /** Decrypts a message and keeps its key in the payload-key cache under `payload.hash`; a failure uses no key up. */
  decryptPayload: (
    jid: string,
    deviceId: number,
    bodyB64: string,
    prekey: boolean,
    payload: ReceivedPayload,
    /** As `workerDecryptPreKeyFresh` does. */
    fresh = false,
  ): Promise<OpenedPayload> => {
    const knownFingerprint = fingerprintOf(jid, deviceId)
    return workerRequest({ op: 'decryptPayload', jid, deviceId, bodyB64, prekey, payload, fresh, knownFingerprint })
  },

  /** Keeps the key of an own message, so that this device can read it again. */
  cachePayloadKey: (hash: string, keyB64: string): Promise<void> =>
    workerRequest({ op: 'putCachedPayloadKey', hash, keyB64 }),

  /** As `workerGetCachedPayloadKey`. */
  getCachedPayloadKey: (hash: string): Promise<CachedPayloadKey | null> =>
    workerRequest({ op: 'getCachedPayloadKey', hash }),
}

export type KeyBatch = typeof keyRequests

/**
 * Does many key operations as one, with nothing else in between, and saves their changes before it answers, also when
 * `work` throws. A failed one leaves the others standing. `work` must not wait for any other operation of this file: it
 * would wait for ever. `maySaveLater`: as `changeKeys` says.
 */
export const workerBatch = <T>(
  account: string,
  work: (keys: KeyBatch) => Promise<T>,
  options?: { maySaveLater: boolean },
): Promise<T> => changeKeys(account, () => work(keyRequests), options)

export const workerEncryptKey = (account: string, ...key: Parameters<KeyBatch['encryptKey']>): Promise<WrappedKey> =>
  workerBatch(account, (keys) => keys.encryptKey(...key))

export const workerDecryptPayload = (
  account: string,
  ...message: Parameters<KeyBatch['decryptPayload']>
): Promise<OpenedPayload> => workerBatch(account, (keys) => keys.decryptPayload(...message))

/**
 * As `workerDecryptPayload`, for signals that are answered at once: the answer's key is derived and saved in the same
 * step.
 */
export const workerDecryptSignal = (
  account: string,
  ...message: Parameters<KeyBatch['decryptPayload']>
): Promise<OpenedPayload> =>
  workerBatch(account, async (keys) => {
    const opened = await keys.decryptPayload(...message)
    await keys.prepareNext([message[0]]).catch((error: unknown) => log.warn('omemo', 'next key not prepared', error))
    return opened
  })

/** As `workerDecryptPayload`, for what comes all the time. A crash may undo it: the sender goes on all the same. */
export const workerDecryptOften = (
  account: string,
  ...message: Parameters<KeyBatch['decryptPayload']>
): Promise<OpenedPayload> => changeKeys(account, () => keyRequests.decryptPayload(...message), { maySaveLater: true })

export const workerCachePayloadKey = (account: string, hash: string, keyB64: string): Promise<void> =>
  workerBatch(account, (keys) => keys.cachePayloadKey(hash, keyB64))
