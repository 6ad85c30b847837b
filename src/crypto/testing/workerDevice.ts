import { handleWorkerRequest } from '@/crypto/worker/operations'
import type {
  DeviceRef,
  Gives,
  OmemoSnapshot,
  PeerBundle,
  WorkerOp,
  WorkerRequest,
  WrappedKey,
} from '@/crypto/worker/protocol'
import { SnapshotKeyStore } from '@/crypto/worker/snapshotKeyStore'

/** A device for tests: a crypto worker without its thread. */
export interface TestDevice extends DeviceRef {
  store: SnapshotKeyStore
  ask<Op extends WorkerOp>(request: WorkerRequest<Op>): Promise<Gives<Op>>
  /** Its published keys as a contact gets them, with the one-time prekey at this place, if any. */
  bundle(preKey?: number): Promise<PeerBundle>
  /** Starts a new session with the other device, which then sends. */
  greet(other: TestDevice, preKey?: number, begunAt?: number): Promise<void>
  write(other: TestDevice, text: string): Promise<WrappedKey>
  /** `sentAt`: the message comes from an archive. */
  read(other: TestDevice, message: WrappedKey, sentAt?: number): Promise<string>
}

export async function testDevice(jid: string, snapshot?: OmemoSnapshot): Promise<TestDevice> {
  const store = new SnapshotKeyStore()
  const ask = async <Op extends WorkerOp>(request: WorkerRequest<Op>): Promise<Gives<Op>> => {
    const reply = await handleWorkerRequest(store, structuredClone({ ...request, id: 1 }))
    if (!reply.ok) throw new Error(reply.error)
    return structuredClone(reply.result) as Gives<Op>
  }
  const refOf = ({ jid, deviceId }: DeviceRef) => ({ jid, deviceId })

  await ask({ op: 'loadSnapshot', snapshot })
  const { deviceId } = await ask({ op: 'ensureIdentity' })
  return {
    jid,
    deviceId,
    store,
    ask,
    async bundle(place) {
      const keys = await ask({ op: 'getPublicBundle' })
      const preKey = place === undefined ? undefined : keys.preKeys[place]
      return {
        identityKey: keys.identityKeyB64,
        signedPreKey: {
          keyId: keys.signedPreKeyId,
          publicKey: keys.signedPreKeyPubB64,
          signature: keys.signedPreKeySigB64,
        },
        preKey: preKey && { keyId: preKey.id, publicKey: preKey.pubB64 },
      }
    },
    async greet(other, preKey, begunAt) {
      await ask({ op: 'processPreKey', ...refOf(other), bundle: await other.bundle(preKey), refresh: true, begunAt })
    },
    write: (other, text) => ask({ op: 'encryptKey', ...refOf(other), keyB64: btoa(text) }),
    async read(other, { body, prekey }, sentAt) {
      return atob(await ask({ op: 'decryptKey', ...refOf(other), bodyB64: body, prekey, sentAt }))
    },
  }
}
