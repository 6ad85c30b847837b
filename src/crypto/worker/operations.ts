import { fromBase64, toBase64, type Bytes } from '@/core/bytes'
import { decryptOmemoPayload } from '@/crypto/payload/omemoPayload'
import { deviceAddress } from '@/crypto/ratchet/keyStore'
import { SessionCipher } from '@/crypto/ratchet/sessionCipher'
import { withoutSendingChains } from '@/crypto/ratchet/withoutSendingChains'
import { fingerprintOfIdentityKey } from '@/crypto/trust/fingerprint'
import { ensureIdentity, getPublicBundle, processPreKey } from './identity'
import { getCachedPayloadKey, putCachedPayloadKey } from './payloadKeyCache'
import type {
  DeviceRef,
  Gives,
  PinnedIdentity,
  ReceivedKey,
  Sending,
  WorkerOp,
  WorkerReply,
  WorkerRequest,
} from './protocol'
import type { SnapshotKeyStore } from './snapshotKeyStore'

type Operation<Op extends WorkerOp> = (
  store: SnapshotKeyStore,
  request: WorkerRequest<Op>,
) => Gives<Op> | Promise<Gives<Op>>

async function decrypt(store: SnapshotKeyStore, received: ReceivedKey, sending: Sending = {}): Promise<Bytes> {
  const { jid, deviceId, bodyB64, prekey, knownFingerprint } = received
  const cipher = new SessionCipher(store, { jid, deviceId })
  const body = fromBase64(bodyB64)
  const key = await (prekey
    ? cipher.decryptPreKeyWhisperMessage(body, sending)
    : cipher.decryptWhisperMessage(body, sending))
  // A new device's key is pinned only now. Checked later, a wrong one would be saved already and lock the true device
  // out.
  const pinned = store.loadIdentityKey(deviceAddress(received))
  if (knownFingerprint && pinned && fingerprintOfIdentityKey(pinned) !== knownFingerprint)
    throw new Error('Unknown identity key')
  return key
}

/** Decrypts a key-exchange message as if the device had no session; its earlier ones are removed once that succeeds. */
function decryptFresh(store: SnapshotKeyStore, key: Omit<ReceivedKey, 'prekey'>, sending?: Sending): Promise<Bytes> {
  store.removeSession(deviceAddress(key))
  return decrypt(store, { ...key, prekey: true }, sending)
}

/** The person's devices for which there is something of that kind. */
function devicesWith(store: SnapshotKeyStore, kind: 'identity' | 'session', jid: string): DeviceRef[] {
  const prefix = `${kind}:${jid}.`
  return store.keys().flatMap((key) => {
    const id = key.startsWith(prefix) ? key.slice(prefix.length) : ''
    // the rest is a key of a longer JID that begins the same way
    return /^[1-9]\d*$/.test(id) && Number(id) <= 0x7fffffff ? [{ jid, deviceId: Number(id) }] : []
  })
}

const pinnedIdentities = (store: SnapshotKeyStore, jid: string): PinnedIdentity[] =>
  devicesWith(store, 'identity', jid).flatMap((device) => {
    const identityKeyB64 = store.get(`identity:${deviceAddress(device)}`)
    return typeof identityKeyB64 === 'string' ? [{ deviceId: device.deviceId, identityKeyB64 }] : []
  })

async function prepareNext(store: SnapshotKeyStore, jids: readonly string[]): Promise<void> {
  for (const device of jids.flatMap((jid) => devicesWith(store, 'session', jid)))
    await new SessionCipher(store, device).prepareNext()
}

const operations: { [Op in WorkerOp]: Operation<Op> } = {
  ping: () => 'pong',
  loadSnapshot: (store, { snapshot }) => store.loadSnapshot(snapshot ?? {}),
  dumpSnapshot: (store) => store.dumpSnapshot(),
  ensureIdentity: async (store) => {
    const { deviceId, registrationId } = await ensureIdentity(store)
    return { deviceId, registrationId }
  },
  getPublicBundle,
  processPreKey: (store, { bundle, refresh, passing, begunAt, ...device }) =>
    processPreKey(store, device, bundle, refresh, passing, begunAt),
  hasSession: (store, device) => new SessionCipher(store, device).hasOpenSession(),
  missingSession: (store, { passing, ...device }) => new SessionCipher(store, device).missingSession(passing),
  encryptKey: async (store, { keyB64, passing, ...device }) => {
    const { type, body } = await new SessionCipher(store, device).encrypt(fromBase64(keyB64), passing)
    return { type, body: toBase64(body), prekey: type === 3 }
  },
  prepareNext: (store, { jids }) => prepareNext(store, jids),
  decryptKey: async (store, key) => toBase64(await decrypt(store, key, key)),
  decryptPreKeyFresh: async (store, key) => toBase64(await decryptFresh(store, key)),
  decryptPayload: async (store, { payload, fresh, ...received }) => {
    const key = await (fresh ? decryptFresh : decrypt)(store, received, payload)
    const text = await decryptOmemoPayload(key, fromBase64(payload.ivB64), fromBase64(payload.payloadB64))
    const keyB64 = toBase64(key)
    if (payload.hash) putCachedPayloadKey(store, payload.hash, { keyB64, messageDigest: payload.messageDigest })
    return { keyB64, text }
  },
  endSessions: (store) => store.loadSnapshot(withoutSendingChains(store.dumpSnapshot())),
  removeSession: (store, device) => store.removeSession(deviceAddress(device)),
  forgetDevice: (store, device) => {
    store.removeSession(deviceAddress(device))
    store.removeIdentity(deviceAddress(device))
  },
  getCachedPayloadKey: (store, { hash }) => getCachedPayloadKey(store, hash),
  putCachedPayloadKey: (store, { hash, keyB64 }) => putCachedPayloadKey(store, hash, { keyB64 }),
  restoreDone: (store) => store.put('restored', { ...(store.get('restored') as object), done: true }),
  getIdentity: (store) => ({ deviceId: store.get('deviceId'), identityKeyPair: store.get('identityKeyPair') }),
  getPinnedIdentity: (store, device) => {
    const key = store.loadIdentityKey(deviceAddress(device))
    return key ? toBase64(key) : null
  },
  getPinnedIdentities: (store, { jid }) => pinnedIdentities(store, jid),
}

/** Runs one request. It succeeds with all of its changes or leaves the store as it was. */
export async function handleWorkerRequest<Op extends WorkerOp>(
  store: SnapshotKeyStore,
  request: WorkerRequest<Op> & { id: number },
): Promise<WorkerReply> {
  const { id, op } = request
  try {
    if (!Object.hasOwn(operations, op)) return { id, ok: false, error: 'unknown op' }
    const operation: Operation<Op> = operations[op]
    const result = await store.rollbackOnFailure(() => operation(store, request))
    return { id, ok: true, result, ...(store.changed && { changed: true }) }
  } catch (error) {
    return { id, ok: false, error: error instanceof Error ? `${error.name}: ${error.message}` : String(error) }
  }
}
