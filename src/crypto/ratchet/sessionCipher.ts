import { fromBinaryString, toBinaryString, type Bytes } from '@/core/bytes'
import type { DeviceRef, MissingSession, Passing, Sending } from '@/crypto/worker/protocol'
import { runSerialForAddress } from './addressQueue'
import { advanceChain, stepReceiving, stepSending } from './chains'
import { deviceAddress, type KeysAside, type RatchetKeyStore } from './keyStore'
import { legacyOmemoProfile } from './legacyProfile'
import { aesCbcDecrypt, aesCbcEncrypt, equalBytes, hkdf } from './primitives'
import { isSameKey, SessionBuilder } from './sessionBuilder'
import {
  type Chain,
  ChainKind,
  copySession,
  isOpen,
  sendingChain,
  SessionRecord,
  type SessionState,
} from './sessionRecord'
import { loadRecord, serializeRecord } from './sessionRecordText'

/*
 * Which key a message takes. The keys are saved before it leaves, unless its own was set aside earlier.
 *
 * | What is sent           | In which session                               | With which key                                |
 * | ---------------------- | ---------------------------------------------- | --------------------------------------------- |
 * | a text                 | the open one                                   | set aside while one types, or else the next   |
 * | what nobody stores     | the open one; beside it once that is long      | likewise                                      |
 * | such things, but often | likewise                                       | of ten set aside, which outlast their chain   |
 * |                        |                                                | until something goes in the one after it      |
 */

export interface EncryptedMessage {
  /** 3: a key-exchange message, which also starts the session on the other side. */
  type: 1 | 3
  body: Bytes
}

/** A place on the map comes every 15 s. A crash skips the keys, and the other side keeps each for a while. */
const TAKEN_AHEAD = 10

/** The key of this counter was used already, or fell out of the window. Callers know it by its name. */
class MessageCounterError extends Error {
  override readonly name = 'MessageCounterError'
}

function deriveMessageKeys(seed: Bytes): { cipherKey: Bytes; macKey: Bytes; iv: Bytes } {
  const [cipherKey, macKey, iv] = hkdf(seed, new Uint8Array(32), legacyOmemoProfile.messageKeyInfo)
  return { cipherKey, macKey, iv: iv.slice(0, 16) }
}

const sendingChainName = ({ currentRatchet }: SessionState): string =>
  toBinaryString(currentRatchet.ephemeralKeyPair.pubKey)

/** Takes the next message key from the chain. */
function takeNextKey(chain: Chain): { counter: number; seed: Bytes } {
  const counter = chain.chainKey.counter + 1
  advanceChain(chain, counter)
  const seed = chain.messageKeys.get(counter)!
  chain.messageKeys.delete(counter)
  return { counter, seed }
}

/** Encrypts and decrypts for one device. A failure leaves changes in the store to be rolled back by the caller. */
export class SessionCipher {
  private readonly store: RatchetKeyStore
  private readonly device: DeviceRef
  private readonly address: string

  constructor(store: RatchetKeyStore, device: DeviceRef) {
    this.store = store
    this.device = device
    this.address = deviceAddress(device)
  }

  hasOpenSession(): boolean {
    return loadRecord(this.store, this.address)?.hasOpenSession() ?? false
  }

  missingSession(passing: boolean): MissingSession | null {
    const record = loadRecord(this.store, this.address) ?? new SessionRecord()
    return record.missingSession(passing) ?? (!passing && this.hidesOwnTexts(record) ? 'next' : null)
  }

  /**
   * Whether a restored backup couldn't read what this device writes to itself: the session must begin anew with each
   * text, and without a one-time key that is forgotten by then.
   */
  private hidesOwnTexts(record: SessionRecord): boolean {
    const open = record.getOpenSession()!
    return this.isWithItself(open) && (!open.pendingPreKey || open.pendingPreKey.preKeyId !== undefined)
  }

  private isWithItself({ indexInfo }: SessionState): boolean {
    const identity = this.store.getIdentityKeyPair()
    return identity !== undefined && isSameKey(indexInfo.remoteIdentityKey, identity.pubKey)
  }

  encrypt(plaintext: Bytes, passing: Passing = false): Promise<EncryptedMessage> {
    return runSerialForAddress(this.address, async () => {
      const identity = this.store.getIdentityKeyPair()
      if (!identity) throw new Error("Can't encrypt: no identity key")
      const record = loadRecord(this.store, this.address)
      if (!record) throw new Error(`Can't encrypt: no record for ${this.address}`)
      const beside = passing ? record.getSessionBeside() : undefined
      // Its second message goes in the open session all the same. The other side returns to that one with it, and doesn't
      // drop it for one of the many that follow each other beside it.
      const callsBack = beside !== undefined && sendingChain(beside)!.chainKey.counter === 0
      if (callsBack) {
        takeNextKey(sendingChain(beside)!)
        this.save(record, beside)
      }
      const session = (!callsBack && beside) || record.getOpenSession()
      const chain = session && sendingChain(session)
      if (!chain) throw new Error(`No session to encrypt message for ${this.address}`)
      if (chain.chainType === ChainKind.RECEIVING) throw new Error('Tried to encrypt on a receiving chain')

      this.demandKnownIdentity(session)
      const isOften = passing === 'often'
      const aside = this.keysAsideOf(session, isOften)
      if (aside) this.store.spendKeyAside(this.placeAside(session))
      const { counter, seed } = aside?.keys[0] ?? takeNextKey(chain)
      // The session beside begins with one message, and goes on after the other side was called back.
      if (isOften && !aside && !callsBack && (session !== beside || counter > 0)) this.takeAhead(session, TAKEN_AHEAD)
      const keys = deriveMessageKeys(seed)

      const { currentRatchet, indexInfo, pendingPreKey } = session
      const { previousCounter } = aside ?? currentRatchet
      const encoded = legacyOmemoProfile.encodeInner({
        ephemeralKey: aside ? fromBinaryString(aside.chain) : currentRatchet.ephemeralKeyPair.pubKey,
        counter,
        previousCounter: Math.max(0, previousCounter), // older stored sessions may hold −1
        ciphertext: await aesCbcEncrypt(keys.cipherKey, plaintext, keys.iv),
      })
      const mac = legacyOmemoProfile.computeMac(keys.macKey, encoded, {
        ourIdentityKey: identity.pubKey,
        remoteIdentityKey: indexInfo.remoteIdentityKey,
        direction: 'sending',
      })
      const message = legacyOmemoProfile.frameMessage(encoded, mac)
      const isFirstAwaited = session.begunInPassing && !session.isAwaited && !(passing && pendingPreKey)
      if (isFirstAwaited) session.isAwaited = true
      if (!aside || isFirstAwaited) this.save(record, session)

      // Only a plain message makes the other side return to a session.
      if (!pendingPreKey || callsBack) return { type: 1, body: message }
      const localRegistrationId = this.store.getLocalRegistrationId()
      if (localRegistrationId === undefined)
        throw new Error("Can't encrypt key-exchange message: no local registrationId")
      const body = legacyOmemoProfile.encodeKeyExchange({
        registrationId: localRegistrationId,
        preKeyId: pendingPreKey.preKeyId,
        signedPreKeyId: pendingPreKey.signedKeyId,
        baseKey: pendingPreKey.baseKey,
        identityKey: identity.pubKey,
        message,
      })
      return { type: 3, body }
    })
  }

  /**
   * Derives the next message's key ahead. Once that is saved, sending the message changes nothing that must be saved
   * first.
   */
  prepareNext(): Promise<void> {
    return runSerialForAddress(this.address, async () => {
      const record = loadRecord(this.store, this.address)
      const session = record?.getOpenSession()
      const chain = session && sendingChain(session)
      if (!record || chain?.chainType !== ChainKind.SENDING || this.keysAsideOf(session!)) return
      this.takeAhead(session!, 1)
      this.save(record, session!)
    })
  }

  private takeAhead(session: SessionState, count: number): void {
    const keys = Array.from({ length: count }, () => takeNextKey(sendingChain(session)!))
    const { previousCounter } = session.currentRatchet
    this.store.storeKeysAside(this.placeAside(session), { chain: sendingChainName(session), previousCounter, keys })
  }

  private placeAside = (session: SessionState): string => (isOpen(session) ? this.address : `${this.address} beside`)

  /**
   * The prepared keys, unless their chain was replaced meanwhile. What comes often may still go in the replaced one, as if
   * it had crossed the answer that the new one follows: its first message would have to wait until the chain is saved.
   */
  private keysAsideOf(session: SessionState, isOften = false): KeysAside | undefined {
    const aside = this.store.loadKeysAside(this.placeAside(session))
    const current = sendingChainName(session)
    const isNextUnused = isOften && aside?.next === current && sendingChain(session)?.chainKey.counter === -1
    return aside?.chain === current || isNextUnused ? aside : undefined
  }

  decryptWhisperMessage(body: Bytes, { sentAt }: Sending = {}): Promise<Bytes> {
    return runSerialForAddress(this.address, async () => {
      const record = loadRecord(this.store, this.address)
      if (!record) throw new Error(`No record for device ${this.address}`)
      const { session, plaintext } = await this.findSession(record, body)
      delete session.begunInPassing
      // A session without a sending chain came from a backup: it reads, but must never send with its old keys.
      if (record.noteRead(sentAt) && !isOpen(session) && sendingChain(session)) {
        record.archiveCurrentState()
        record.promoteState(session)
      }
      this.save(record, session)
      return plaintext
    })
  }

  decryptPreKeyWhisperMessage(body: Bytes, { passing = false, sentAt }: Sending = {}): Promise<Bytes> {
    return runSerialForAddress(this.address, async () => {
      const message = legacyOmemoProfile.parseKeyExchange(body)
      const record = loadRecord(this.store, this.address) ?? new SessionRecord()
      const before = record.getOpenSession()
      const usedPreKey = await new SessionBuilder(this.store, this.device).processV3(record, message, passing)
      const session = record.getSessionByBaseKey(message.baseKey)
      if (!session) throw new Error(`No session found to decrypt message from ${this.address}`)
      // Each goes in the first chain. Once that is forgotten it is a repeat, and mustn't begin the session anew.
      const { ephemeralKey } = legacyOmemoProfile.parseMessage(message.message)
      if (session.oldRatchetList.length > 0 && !session.chains.has(toBinaryString(ephemeralKey)))
        throw new MessageCounterError('Key exchange was repeated')
      const plaintext = await this.decryptWith(session, message.message)
      if (!passing) delete session.begunInPassing
      // This session is read late: the other side has left it.
      const isLeft = !record.noteRead(sentAt) && before && !isOpen(before)
      // No backup could read what this device answers itself, and it may read while a text is being sealed.
      if (isLeft || this.isWithItself(session)) {
        record.archiveCurrentState()
        if (before) record.promoteState(before)
      }
      // Its own next text goes on in the session that it has just read from, unless a one-time key opened that.
      const isStillSending = before && usedPreKey === undefined && equalBytes(before.indexInfo.baseKey, message.baseKey)
      this.save(record, isStillSending ? before : session)
      if (usedPreKey !== undefined)
        this.store.spendPreKey(usedPreKey, legacyOmemoProfile.parseMessage(message.message).ephemeralKey)
      return plaintext
    })
  }

  /**
   * Tries the sessions from the newest to the oldest, each on a copy: a message tried on the wrong session advances that
   * session's ratchet with a foreign key, and it could never read its own messages again.
   */
  private async findSession(record: SessionRecord, body: Bytes): Promise<{ session: SessionState; plaintext: Bytes }> {
    let firstError: unknown
    for (const candidate of record.getSessions().toReversed()) {
      const session = copySession(candidate)
      try {
        return { session, plaintext: await this.decryptWith(session, body) }
      } catch (error) {
        if (error instanceof MessageCounterError) throw error
        firstError ??= error
      }
    }
    throw firstError ?? new Error(`No session found to decrypt message from ${this.address}`)
  }

  /** Decrypts and advances the session, in memory only. */
  private async decryptWith(session: SessionState, framed: Bytes): Promise<Bytes> {
    const message = legacyOmemoProfile.parseMessage(framed)
    const { ephemeralKey, counter, previousCounter } = message
    if (!isOpen(session)) console.debug('decrypting message for closed session')
    const readsOnly = !isOpen(session) && !sendingChain(session)
    const chainName = toBinaryString(ephemeralKey)
    const isNewRatchet = !session.chains.has(chainName)
    if (isNewRatchet) await stepReceiving(session, ephemeralKey, previousCounter)

    const chain = session.chains.get(chainName)!
    if (chain.chainType === ChainKind.SENDING) throw new Error('Tried to decrypt on a sending chain')
    advanceChain(chain, counter)
    const seed = chain.messageKeys.get(counter)
    if (!seed)
      throw new MessageCounterError('Message key not found. The counter was repeated or the key was not filled.')
    chain.messageKeys.delete(counter)
    const keys = deriveMessageKeys(seed)

    const identity = this.store.getIdentityKeyPair()
    if (!identity) throw new Error('No identity keypair to verify MAC')
    legacyOmemoProfile.verifyMac(
      keys.macKey,
      message.encodedInner,
      {
        ourIdentityKey: identity.pubKey,
        remoteIdentityKey: session.indexInfo.remoteIdentityKey,
        direction: 'receiving',
      },
      message.mac,
    )
    const plaintext = await aesCbcDecrypt(keys.cipherKey, message.ciphertext, keys.iv)
    if (isNewRatchet) {
      const aside = this.keysAsideOf(session)
      await stepSending(session, ephemeralKey, aside?.keys.length ?? 0)
      if (aside) this.store.storeKeysAside(this.placeAside(session), { ...aside, next: sendingChainName(session) })
    }
    // The other side may have continued the session with keys that are lost here, and couldn't read anything sent in
    // it.
    if (readsOnly) session.chains.delete(sendingChainName(session))
    delete session.pendingPreKey
    return plaintext
  }

  private demandKnownIdentity({ indexInfo }: SessionState): void {
    if (!this.store.isTrustedIdentity(this.address, indexInfo.remoteIdentityKey))
      throw new Error('Identity key changed')
  }

  private save(record: SessionRecord, session: SessionState): void {
    this.demandKnownIdentity(session)
    this.store.saveIdentity(this.address, session.indexInfo.remoteIdentityKey)
    record.updateSessionState(session)
    this.store.storeSession(this.address, serializeRecord(record))
  }
}
