import { concatBytes, fromBase64, toBase64, type Bytes } from '@/core/bytes'
import { KEY_TYPE, type KeyPair } from '@/crypto/ratchet/curve'
import { KeyMaker } from '@/crypto/ratchet/keyMaker'
import { deviceAddress } from '@/crypto/ratchet/keyStore'
import { SessionBuilder } from '@/crypto/ratchet/sessionBuilder'
import { SessionCipher } from '@/crypto/ratchet/sessionCipher'
import type { DeviceRef, PeerBundle, PublicBundle } from './protocol'
import type { SnapshotKeyStore } from './snapshotKeyStore'

const PREKEY_COUNT = 20
const MAX_DEVICE_ID = 2147483646

function randomDeviceId(): number {
  const id = crypto.getRandomValues(new Uint32Array(1))[0]! >>> 1
  return id >= 1 && id <= MAX_DEVICE_ID ? id : randomDeviceId()
}

/** A stored id; 0 counts as missing. */
const storedId = (store: SnapshotKeyStore, key: string): number => Number(store.get(key)) || 0

/** Creates this device's keys on first use and tops the one-time prekeys up. Ids are never given twice. */
export async function ensureIdentity(
  store: SnapshotKeyStore,
): Promise<{ deviceId: number; registrationId: number; identity: KeyPair }> {
  const known = store.getIdentityKeyPair()
  const identity = known ?? (await KeyMaker.generateIdentityKeyPair())
  if (!known) store.storeIdentityKeyPair(identity)
  const registrationId = (known && storedId(store, 'registrationId')) || KeyMaker.generateRegistrationId()
  const deviceId = (known && storedId(store, 'deviceId')) || randomDeviceId()
  store.put('registrationId', registrationId)
  store.put('deviceId', deviceId)

  if (!storedId(store, 'signedPreKeyId')) {
    const { keyId, keyPair, signature } = await KeyMaker.generateSignedPreKey(identity, 1)
    store.storeSignedPreKey(keyId, keyPair)
    store.put(`signedPreKeySig:${keyId}`, toBase64(signature))
    store.put('signedPreKeyId', keyId)
  }

  store.forgetOldSpentPreKeys()
  const listed = preKeyIds(store)
  let nextId = storedId(store, 'nextPreKeyId') || Math.max(0, ...listed) + 1
  const kept = listed.filter((id) => store.loadPreKey(id))
  while (kept.length < PREKEY_COUNT) {
    const { keyId, keyPair } = await KeyMaker.generatePreKey(nextId++)
    store.storePreKey(keyId, keyPair)
    kept.push(keyId)
  }
  if (String(kept) !== String(listed)) store.put('preKeyIds', kept)
  store.put('nextPreKeyId', nextId)
  return { deviceId, registrationId, identity }
}

const preKeyIds = (store: SnapshotKeyStore): number[] => {
  const ids = store.get('preKeyIds')
  return Array.isArray(ids) ? (ids as number[]) : []
}

/** Puts the type byte in front of a bare key. Keys of other lengths stay as they are and fail where they are used. */
const withKeyType = (key: Bytes): Bytes => (key.length === 32 ? concatBytes(Uint8Array.of(KEY_TYPE), key) : key)

const publicText = (keyPair: KeyPair): string => toBase64(withKeyType(keyPair.pubKey))

export async function getPublicBundle(store: SnapshotKeyStore): Promise<PublicBundle> {
  const { deviceId, registrationId, identity } = await ensureIdentity(store)
  const signedPreKeyId = storedId(store, 'signedPreKeyId')
  const signedPreKey = store.loadSignedPreKey(signedPreKeyId)
  const signature = store.get(`signedPreKeySig:${signedPreKeyId}`)
  if (!signedPreKey || typeof signature !== 'string') throw new Error(`Signed prekey ${signedPreKeyId} is missing`)
  return {
    deviceId,
    registrationId,
    identityKeyB64: publicText(identity),
    signedPreKeyId,
    signedPreKeyPubB64: publicText(signedPreKey),
    signedPreKeySigB64: signature,
    preKeys: preKeyIds(store)
      .slice(0, PREKEY_COUNT)
      .flatMap((id) => {
        const preKey = store.loadPreKey(id)
        return preKey ? [{ id, pubB64: publicText(preKey) }] : []
      }),
  }
}

/** Starts a session from a contact device's bundle. An open session stays unless `refresh` asks for a new one. */
export async function processPreKey(
  store: SnapshotKeyStore,
  device: DeviceRef,
  bundle: PeerBundle,
  refresh: boolean,
  passing = false,
  begunAt = 0,
): Promise<void> {
  const address = deviceAddress(device)
  if (!refresh) {
    try {
      if (new SessionCipher(store, device).hasOpenSession()) return
    } catch {
      store.removeSession(address) // unreadable, so of no use
    }
  }

  const { signedPreKey, preKey } = bundle
  const build = () =>
    new SessionBuilder(store, device).processPreKey(
      {
        identityKey: withKeyType(fromBase64(bundle.identityKey)),
        registrationId: bundle.registrationId || device.deviceId & 0x3fff || 1,
        signedPreKey: {
          keyId: signedPreKey.keyId,
          publicKey: withKeyType(fromBase64(signedPreKey.publicKey)),
          signature: fromBase64(signedPreKey.signature),
        },
        preKey: preKey && { keyId: preKey.keyId, publicKey: withKeyType(fromBase64(preKey.publicKey)) },
      },
      passing,
      begunAt,
    )

  if (refresh) return build()
  try {
    await build()
  } catch (first) {
    store.removeSession(address)
    try {
      await build()
    } catch (second) {
      throw new Error(`processPreKey failed: ${messageOf(second)} (first: ${messageOf(first)})`)
    }
  }
}

const messageOf = (error: unknown): string => (error instanceof Error ? error.message : String(error))
