import { fromBase64, toBase64, type Bytes } from '@/core/bytes'
import { decryptOmemoPayload } from '@/crypto/payload/omemoPayload'
import { deviceAddress } from '@/crypto/ratchet/keyStore'
import { SessionCipher } from '@/crypto/ratchet/sessionCipher'
import { ensureIdentity, getPublicBundle, processPreKey } from './identity'
import { getCachedPayloadKey, putCachedPayloadKey } from './payloadKeyCache'
import type {
  DeviceRef,
  Gives,
  OmemoSnapshot,
  PinnedIdentity,
  ReceivedKey,
  WorkerOp,
  WorkerReply,
  WorkerRequest,
} from './protocol'
import type { SnapshotKeyStore } from './snapshotKeyStore'

type Operation<Op extends WorkerOp> = (
  store: SnapshotKeyStore,
  request: WorkerRequest<Op>,
) => Gives<Op> | Promise<Gives<Op>>

/** Copying the snapshot out costs more than most operations, so a batch asks for it once. */
const changed = (store: SnapshotKeyStore, { batch }: { batch?: boolean }): OmemoSnapshot | undefined =>
  batch ? undefined : store.dumpSnapshot()

function decrypt(store: SnapshotKeyStore, { bodyB64, prekey, ...device }: ReceivedKey): Promise<Bytes> {
  const cipher = new SessionCipher(store, device)
  const body = fromBase64(bodyB64)
  return prekey ? cipher.decryptPreKeyWhisperMessage(body) : cipher.decryptWhisperMessage(body)
}

/** Opens a key-exchange message as if the device had no session; its earlier ones are gone once that succeeds. */
function decryptFresh(store: SnapshotKeyStore, key: DeviceRef & { bodyB64: string }): Promise<Bytes> {
  store.removeSession(deviceAddress(key))
  return decrypt(store, { ...key, prekey: true })
}

function pinnedIdentities(store: SnapshotKeyStore, jid: string): PinnedIdentity[] {
  const prefix = `identity:${jid}.`
  return store.keys().flatMap((key) => {
    const id = key.startsWith(prefix) ? key.slice(prefix.length) : ''
    const identityKeyB64 = store.get(key)
    // the rest is a key of a longer JID that begins the same way
    if (!/^[1-9]\d*$/.test(id) || Number(id) > 0x7fffffff || typeof identityKeyB64 !== 'string') return []
    return [{ deviceId: Number(id), identityKeyB64 }]
  })
}

const operations: { [Op in WorkerOp]: Operation<Op> } = {
  ping: () => 'pong',
  loadSnapshot: (store, { snapshot }) => {
    store.loadSnapshot(snapshot ?? {})
    return undefined
  },
  dumpSnapshot: (store) => store.dumpSnapshot(),
  ensureIdentity: async (store) => {
    const { deviceId, registrationId } = await ensureIdentity(store)
    return { deviceId, registrationId }
  },
  getPublicBundle: (store) => getPublicBundle(store),
  processPreKey: async (store, request) => {
    await processPreKey(store, request, request.bundle, request.refresh)
    return changed(store, request)
  },
  hasSession: (store, device) => new SessionCipher(store, device).hasOpenSession(),
  encryptKey: async (store, request) => {
    const { type, body } = await new SessionCipher(store, request).encrypt(fromBase64(request.keyB64))
    return { type, body: toBase64(body), prekey: type === 3, snapshot: changed(store, request) }
  },
  decryptKey: async (store, request) => ({
    keyB64: toBase64(await decrypt(store, request)),
    snapshot: changed(store, request),
  }),
  decryptPreKeyFresh: async (store, request) => ({
    keyB64: toBase64(await decryptFresh(store, request)),
    snapshot: changed(store, request),
  }),
  decryptPayload: async (store, request) => {
    const { ivB64, payloadB64, hash } = request.payload
    const key = await (request.fresh ? decryptFresh : decrypt)(store, request)
    const text = await decryptOmemoPayload(key, fromBase64(ivB64), fromBase64(payloadB64))
    if (!hash) throw new Error('OMEMO payload cache address is missing')
    const keyB64 = toBase64(key)
    putCachedPayloadKey(store, hash, keyB64)
    return { keyB64, text, snapshot: changed(store, request) }
  },
  removeSession: (store, request) => {
    store.removeSession(deviceAddress(request))
    return changed(store, request)
  },
  getCachedPayloadKey: (store, { hash }) => getCachedPayloadKey(store, hash),
  putCachedPayloadKey: (store, request) => {
    putCachedPayloadKey(store, request.hash, request.keyB64)
    return changed(store, request)
  },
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
    return { id, ok: true, result: await store.rollbackOnFailure(() => operation(store, request)) }
  } catch (error) {
    return { id, ok: false, error: error instanceof Error ? `${error.name}: ${error.message}` : String(error) }
  }
}
