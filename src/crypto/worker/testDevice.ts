import { handleWorkerRequest } from './operations'
import type { Gives, PeerBundle, WorkerOp, WorkerRequest } from './protocol'
import { SnapshotKeyStore } from './snapshotKeyStore'

/** A device for tests: a crypto worker without the thread. */
export interface TestDevice {
  jid: string
  deviceId: number
  ask<Op extends WorkerOp>(request: WorkerRequest<Op>): Promise<Gives<Op>>
  /** Its published keys, as another device gets them; `preKey`: the place of the one-time prekey, none by default. */
  bundle(preKey?: number): Promise<PeerBundle>
}

export async function testDevice(jid: string): Promise<TestDevice> {
  const store = new SnapshotKeyStore()
  const ask = async <Op extends WorkerOp>(request: WorkerRequest<Op>): Promise<Gives<Op>> => {
    const reply = await handleWorkerRequest(store, structuredClone({ ...request, id: 1 }))
    if (!reply.ok) throw new Error(reply.error)
    return structuredClone(reply.result) as Gives<Op>
  }
  const { deviceId } = await ask({ op: 'ensureIdentity' })
  return {
    jid,
    deviceId,
    ask,
    async bundle(preKey) {
      const keys = await ask({ op: 'getPublicBundle' })
      const chosen = preKey === undefined ? undefined : keys.preKeys[preKey]
      return {
        identityKey: keys.identityKeyB64,
        signedPreKey: {
          keyId: keys.signedPreKeyId,
          publicKey: keys.signedPreKeyPubB64,
          signature: keys.signedPreKeySigB64,
        },
        preKey: chosen && { keyId: chosen.id, publicKey: chosen.pubB64 },
      }
    },
  }
}
