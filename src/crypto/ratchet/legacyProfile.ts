import { concatBytes, type Bytes } from '@/core/bytes'
import { NS } from '@/core/namespaces'
import { checkTruncatedMac, hmacSha256 } from './primitives'
import { decodeFields, encodeFields } from './protobuf'

/** Both halves say version 3: the message's own and the newest that its sender understands. */
const VERSION_BYTE = 0x33
const MAC_LENGTH = 8

interface RatchetMessage {
  ephemeralKey: Bytes
  counter: number
  previousCounter: number
  ciphertext: Bytes
}

/** A ratchet message as it came, with the bytes that its MAC covers. */
interface FramedMessage extends RatchetMessage {
  encodedInner: Bytes
  mac: Bytes
}

/** Starts a session and carries its first ratchet message. */
export interface KeyExchangeMessage {
  registrationId?: number
  preKeyId?: number
  signedPreKeyId: number
  baseKey: Bytes
  identityKey: Bytes
  message: Bytes
}

interface MacContext {
  ourIdentityKey: Bytes
  remoteIdentityKey: Bytes
  direction: 'sending' | 'receiving'
}

function macInput(encodedInner: Bytes, { ourIdentityKey, remoteIdentityKey, direction }: MacContext): Bytes {
  const identities = direction === 'sending' ? [ourIdentityKey, remoteIdentityKey] : [remoteIdentityKey, ourIdentityKey]
  return concatBytes(...identities, Uint8Array.of(VERSION_BYTE), encodedInner)
}

function checkVersion(framed: Bytes, name: string): void {
  const version = framed[0] ?? 0
  if ((version & 15) > 3 || version >> 4 < 3) throw new Error(`Incompatible version number on ${name}`)
}

/** What legacy OMEMO fixes of the ratchet: the derivation labels and the form of its messages. */
export const legacyOmemoProfile = {
  version: NS.OMEMO,
  x3dhInfo: 'WhisperText',
  rootChainInfo: 'WhisperRatchet',
  messageKeyInfo: 'WhisperMessageKeys',

  encodeInner: ({ ephemeralKey, counter, previousCounter, ciphertext }: RatchetMessage): Bytes =>
    encodeFields([
      [1, ephemeralKey],
      [2, counter],
      [3, previousCounter],
      [4, ciphertext],
    ]),

  computeMac: (macKey: Bytes, encodedInner: Bytes, context: MacContext): Bytes =>
    hmacSha256(macKey, macInput(encodedInner, context)).slice(0, MAC_LENGTH),

  verifyMac: (macKey: Bytes, encodedInner: Bytes, context: MacContext, mac: Bytes): void =>
    checkTruncatedMac(macInput(encodedInner, context), macKey, mac, MAC_LENGTH),

  frameMessage: (encodedInner: Bytes, mac: Bytes): Bytes => concatBytes(Uint8Array.of(VERSION_BYTE), encodedInner, mac),

  parseMessage(framed: Bytes): FramedMessage {
    checkVersion(framed, 'WhisperMessage')
    const end = Math.max(1, framed.length - MAC_LENGTH)
    const encodedInner = framed.slice(1, end)
    const fields = decodeFields(encodedInner)
    return {
      ephemeralKey: fields.bytes(1),
      counter: fields.number(2) ?? 0,
      previousCounter: fields.number(3) ?? 0,
      ciphertext: fields.bytes(4),
      encodedInner,
      mac: framed.slice(end),
    }
  },

  encodeKeyExchange: (exchange: KeyExchangeMessage): Bytes =>
    concatBytes(
      Uint8Array.of(VERSION_BYTE),
      encodeFields([
        [1, exchange.preKeyId],
        [2, exchange.baseKey],
        [3, exchange.identityKey],
        [4, exchange.message],
        [5, exchange.registrationId],
        [6, exchange.signedPreKeyId],
      ]),
    ),

  parseKeyExchange(framed: Bytes): KeyExchangeMessage {
    checkVersion(framed, 'PreKeyWhisperMessage')
    const fields = decodeFields(framed.slice(1))
    return {
      preKeyId: fields.number(1),
      baseKey: fields.bytes(2),
      identityKey: fields.bytes(3),
      message: fields.bytes(4),
      registrationId: fields.number(5),
      signedPreKeyId: fields.number(6) ?? 0,
    }
  },
}
