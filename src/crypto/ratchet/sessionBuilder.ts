import { concatBytes, toBinaryString, type Bytes } from '@/core/bytes'
import type { DeviceRef } from '@/crypto/worker/protocol'
import { runSerialForAddress } from './addressQueue'
import { deriveChain } from './chains'
import { Curve, type KeyPair } from './curve'
import { deviceAddress, type RatchetKeyStore } from './keyStore'
import { legacyOmemoProfile, type KeyExchangeMessage } from './legacyProfile'
import { equalBytes, hkdf } from './primitives'
import { BaseKeyOwner, ChainKind, SessionRecord, type SessionState } from './sessionRecord'
import { loadRecord, serializeRecord } from './sessionRecordText'

/** A contact device's published keys, decoded. */
interface DeviceBundle {
  identityKey: Bytes
  registrationId: number
  signedPreKey: { keyId: number; publicKey: Bytes; signature: Bytes }
  preKey?: { keyId: number; publicKey: Bytes }
}

const DISCONTINUITY = new Uint8Array(32).fill(0xff)
const NO_SALT = new Uint8Array(32)

/** Whether two public keys are the same, with or without their type byte. */
export const isSameKey = (one: Bytes, other: Bytes): boolean => equalBytes(one.subarray(-32), other.subarray(-32))

/** X3DH: the session that both sides compute from the same agreements, each with its own private keys. */
async function initSession(
  agreements: Promise<Bytes>[],
  session: Pick<SessionState, 'registrationId' | 'indexInfo'> & {
    ephemeralKeyPair: KeyPair
    lastRemoteEphemeralKey: Bytes
  },
): Promise<SessionState> {
  const secret = concatBytes(DISCONTINUITY, ...(await Promise.all(agreements)))
  const [rootKey] = hkdf(secret, NO_SALT, legacyOmemoProfile.x3dhInfo)
  const { registrationId, indexInfo, ephemeralKeyPair, lastRemoteEphemeralKey } = session
  return {
    registrationId,
    protocolVersion: legacyOmemoProfile.version,
    currentRatchet: { rootKey, lastRemoteEphemeralKey, previousCounter: 0, ephemeralKeyPair },
    indexInfo,
    oldRatchetList: [],
    chains: new Map(),
  }
}

/** Starts sessions with one device, from its bundle or from a message of its own. */
export class SessionBuilder {
  private readonly store: RatchetKeyStore
  private readonly device: DeviceRef

  constructor(store: RatchetKeyStore, device: DeviceRef) {
    this.store = store
    this.device = device
  }

  /**
   * Starts a session from the device's bundle and makes it the one that sends. `passing`: an open one goes on, and the new
   * one takes what nobody stores.
   */
  processPreKey(bundle: DeviceBundle, passing = false, begunAt = 0): Promise<void> {
    const address = deviceAddress(this.device)
    return runSerialForAddress(address, async () => {
      const { identityKey, signedPreKey } = bundle
      if (!this.store.isTrustedIdentity(address, identityKey)) throw new Error('Identity key changed')
      await Curve.verifySignature(identityKey, signedPreKey.publicKey, signedPreKey.signature)

      const record = loadRecord(this.store, address) ?? new SessionRecord()
      const identity = this.identity()
      // Other programs delete a one-time key with the first session that uses it. So does this device after a while, and a
      // backup must still read its own texts.
      const isPromised = record
        .getSessions()
        .some(({ pendingPreKey }) => pendingPreKey?.preKeyId === bundle.preKey?.keyId)
      const preKey = isPromised || isSameKey(identityKey, identity.pubKey) ? undefined : bundle.preKey

      const base = await Curve.generateKeyPair()
      const ratchetKey = await Curve.generateKeyPair()
      const session = await initSession(
        [
          Curve.ECDHE(signedPreKey.publicKey, identity.privKey),
          Curve.ECDHE(identityKey, base.privKey),
          Curve.ECDHE(signedPreKey.publicKey, base.privKey),
          ...(preKey ? [Curve.ECDHE(preKey.publicKey, base.privKey)] : []),
        ],
        {
          registrationId: bundle.registrationId,
          ephemeralKeyPair: ratchetKey,
          lastRemoteEphemeralKey: signedPreKey.publicKey,
          indexInfo: {
            baseKey: base.pubKey,
            baseKeyType: BaseKeyOwner.OURS,
            closed: -1,
            remoteIdentityKey: identityKey,
          },
        },
      )
      await deriveChain(session, signedPreKey.publicKey, ChainKind.SENDING)
      session.pendingPreKey = { signedKeyId: signedPreKey.keyId, baseKey: base.pubKey, preKeyId: preKey?.keyId }

      if (passing) session.begunInPassing = Date.now()

      const open = passing && !record.isOpenOneDoubtful(passing) ? record.getOpenSession() : undefined
      if (open) {
        open.beside = toBinaryString(base.pubKey)
        session.indexInfo.closed = Date.now()
      } else {
        record.archiveCurrentState()
        record.readUpTo = Math.max(record.readUpTo, begunAt) // what was written before doesn't lead back
      }
      record.updateSessionState(session)
      this.store.storeSession(address, serializeRecord(record))
      this.store.saveIdentity(address, identityKey)
    })
  }

  /**
   * Adds the session that a key-exchange message starts to the record and answers the one-time prekey that it used up.
   * Runs inside the caller's job for the address.
   */
  async processV3(record: SessionRecord, message: KeyExchangeMessage, passing: boolean): Promise<number | undefined> {
    if (record.getSessionByBaseKey(message.baseKey)) {
      console.debug('Duplicate PreKeyMessage for session')
      return undefined
    }
    const address = deviceAddress(this.device)
    if (!this.store.isTrustedIdentity(address, message.identityKey)) throw new Error('Unknown identity key')
    const signedPreKey = this.store.loadSignedPreKey(message.signedPreKeyId)
    if (!signedPreKey) {
      if (record.getOpenSession()) return undefined
      throw new Error('Missing Signed PreKey for PreKeyWhisperMessage')
    }
    record.archiveCurrentState()
    const { ephemeralKey } = legacyOmemoProfile.parseMessage(message.message)
    const preKey = message.preKeyId ? this.store.preKeyFor(message.preKeyId, ephemeralKey) : undefined
    if (message.preKeyId && !preKey) console.debug('Invalid prekey id')

    const identity = this.identity()
    const { baseKey, identityKey } = message
    const session = await initSession(
      [
        Curve.ECDHE(identityKey, signedPreKey.privKey),
        Curve.ECDHE(baseKey, identity.privKey),
        Curve.ECDHE(baseKey, signedPreKey.privKey),
        ...(preKey ? [Curve.ECDHE(baseKey, preKey.privKey)] : []),
      ],
      {
        registrationId: message.registrationId ?? this.device.deviceId,
        ephemeralKeyPair: signedPreKey,
        lastRemoteEphemeralKey: baseKey,
        indexInfo: { baseKey, baseKeyType: BaseKeyOwner.THEIRS, closed: -1, remoteIdentityKey: identityKey },
      },
    )
    if (passing) session.begunInPassing = Date.now()
    record.updateSessionState(session)
    this.store.saveIdentity(address, identityKey)
    return message.preKeyId || undefined
  }

  private identity(): KeyPair {
    const identity = this.store.getIdentityKeyPair()
    if (!identity) throw new Error('No identity keypair to init session with')
    return identity
  }
}
