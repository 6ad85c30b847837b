import { expect, test } from 'vitest'
import type { Bytes } from '@/core/bytes'
import { legacyOmemoProfile as profile } from './legacyProfile'

const bytes = (hex: string): Bytes => Uint8Array.from(hex.split(' '), (byte) => Number.parseInt(byte, 16))

test('zero values are on the wire: other clients refuse a message without them', () => {
  const message = { ephemeralKey: bytes('05 aa'), counter: 0, previousCounter: 0, ciphertext: bytes('bb') }
  const encoded = profile.encodeInner(message)
  expect(encoded).toEqual(bytes('0a 02 05 aa 10 00 18 00 22 01 bb'))
  const mac = bytes('01 02 03 04 05 06 07 08')
  expect(profile.parseMessage(profile.frameMessage(encoded, mac))).toEqual({ ...message, encodedInner: encoded, mac })

  const keys = { baseKey: bytes('0b'), identityKey: bytes('0c'), message: bytes('0d') }
  const exchange = { ...keys, preKeyId: undefined, registrationId: 300, signedPreKeyId: 0 }
  const framed = profile.encodeKeyExchange(exchange)
  expect(framed).toEqual(bytes('33 12 01 0b 1a 01 0c 22 01 0d 28 ac 02 30 00'))
  expect(profile.parseKeyExchange(framed)).toEqual(exchange)
})

test('unknown fields and known ones of another type are skipped; a cut message is refused', () => {
  // field 9 as text, field 2 as text instead of a number, then field 2 as it should be and field 7 as 4 bytes
  const parse = (inner: string) => profile.parseMessage(bytes(`33 ${inner} 00 00 00 00 00 00 00 00`))
  expect(parse('4a 01 ff 10 07 12 01 ff 3d 01 02 03 04')).toMatchObject({ counter: 7, previousCounter: 0 })
  expect(() => parse('22 7f bb')).toThrow('InvalidMessage')
})

test.each([
  [0x33, true],
  [0x43, true],
  [0x23, false],
  [0x34, false],
])('version byte %i is accepted: %s', (version, accepted) => {
  const parse = () => profile.parseMessage(Uint8Array.of(version, ...new Uint8Array(8)))
  if (accepted) expect(parse().counter).toBe(0)
  else expect(parse).toThrow('Incompatible version number on WhisperMessage')
})
