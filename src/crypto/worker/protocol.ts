/**
 * The whole key state of one account as one flat object of plain data. Only the crypto worker looks inside; everybody
 * else copies, encrypts and stores it.
 */
export type OmemoSnapshot = Record<string, unknown>

/** One device of a person: a bare JID, used verbatim, and the device's id. */
export interface DeviceRef {
  jid: string
  deviceId: number
}

/** This device's public keys, as they are published. Keys and signature are base64, public keys 33 bytes long. */
export interface PublicBundle {
  deviceId: number
  registrationId: number
  identityKeyB64: string
  signedPreKeyId: number
  signedPreKeyPubB64: string
  signedPreKeySigB64: string
  preKeys: { id: number; pubB64: string }[]
}

/** A contact device's published keys with the one-time prekey chosen for us, all base64. */
export interface PeerBundle {
  identityKey: string
  registrationId?: number
  signedPreKey: { keyId: number; publicKey: string; signature: string }
  preKey?: { keyId: number; publicKey: string }
}

/** `next`: there is one, but somebody who was away would no longer find his keys in it. */
export type MissingSession = 'first' | 'next'

/** A payload key wrapped for one device. `prekey`: the message also starts a session. */
export interface WrappedKey {
  type: 1 | 3
  /** Base64. */
  body: string
  prekey: boolean
}

/** A wrapped key as it arrived from a device. */
export interface ReceivedKey extends DeviceRef {
  bodyB64: string
  prekey: boolean
  /** The fingerprint by which the device is known. A message with another key fails, and leaves no trace. */
  knownFingerprint?: string
}

/** Whether nobody stores a message. "often": the next one comes within seconds, and says all that matters of this one. */
export type Passing = boolean | 'often'

/** How a message was sent. */
export interface Sending {
  /** Nobody stores it. */
  passing?: boolean
  /** When it was sent, if it comes from an archive: another one may have shown later ones before. */
  sentAt?: number
}

export interface ReceivedPayload extends Sending {
  ivB64: string
  payloadB64: string
  /** The address of the decrypted key in the payload-key cache; none for what is read only once. */
  hash?: string
  /** Digest of the message around the ciphertext: under another one it is a repeat. */
  messageDigest?: string
}

/** The key of a message that was decrypted or sent before. */
export interface CachedPayloadKey {
  keyB64: string
  /** Missing for own messages, for those without an id, and for entries of earlier versions. */
  messageDigest?: string
}

export interface OpenedPayload {
  keyB64: string
  text: string
}

export interface PinnedIdentity {
  deviceId: number
  identityKeyB64: string
}

/**
 * Every operation of the worker: what its request carries and what it answers. After changes the client asks for the
 * snapshot to save it, once for many.
 */
interface WorkerOperations {
  ping: { takes: object; gives: 'pong' }
  loadSnapshot: { takes: { snapshot?: OmemoSnapshot }; gives: void }
  dumpSnapshot: { takes: object; gives: OmemoSnapshot }
  ensureIdentity: { takes: object; gives: { deviceId: number; registrationId: number } }
  getPublicBundle: { takes: object; gives: PublicBundle }
  processPreKey: {
    takes: DeviceRef & { bundle: PeerBundle; refresh: boolean; passing?: boolean; begunAt?: number }
    gives: void
  }
  hasSession: { takes: DeviceRef; gives: boolean }
  missingSession: { takes: DeviceRef & { passing: boolean }; gives: MissingSession | null }
  encryptKey: { takes: DeviceRef & { keyB64: string; passing?: Passing }; gives: WrappedKey }
  /** For all devices of these people that have a session. */
  prepareNext: { takes: { jids: readonly string[] }; gives: void }
  decryptKey: { takes: ReceivedKey & Sending; gives: string }
  decryptPreKeyFresh: { takes: Omit<ReceivedKey, 'prekey'>; gives: string }
  decryptPayload: {
    takes: ReceivedKey & { fresh: boolean; payload: ReceivedPayload }
    gives: OpenedPayload
  }
  endSessions: { takes: object; gives: void }
  removeSession: { takes: DeviceRef; gives: void }
  forgetDevice: { takes: DeviceRef; gives: void }
  getCachedPayloadKey: { takes: { hash: string }; gives: CachedPayloadKey | null }
  putCachedPayloadKey: { takes: { hash: string; keyB64: string }; gives: void }
  /** Nothing is left to do of what a restored backup noted. */
  restoreDone: { takes: object; gives: void }
  getIdentity: { takes: object; gives: OmemoSnapshot }
  getPinnedIdentity: { takes: DeviceRef; gives: string | null }
  getPinnedIdentities: { takes: { jid: string }; gives: PinnedIdentity[] }
}

export type WorkerOp = keyof WorkerOperations
export type Takes<Op extends WorkerOp> = WorkerOperations[Op]['takes']
export type Gives<Op extends WorkerOp> = WorkerOperations[Op]['gives']

export type WorkerRequest<Op extends WorkerOp = WorkerOp> = { op: Op } & Takes<Op>

/**
 * Exactly one for each request. `changed`: the operation changed the keys. `error` is the error's name, ": " and its
 * message; callers match parts of it.
 */
export type WorkerReply =
  | { id: number; ok: true; result?: unknown; changed?: true }
  | { id: number; ok: false; error: string }
