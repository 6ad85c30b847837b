import fc from 'fast-check'
import { expect, test } from 'vitest'
import { fromBase64, toBase64 } from '@/core/bytes'
import { tries } from '@/core/testing/tries'
import { testDevice, type TestDevice } from '@/crypto/testing/workerDevice'
import { legacyOmemoProfile } from './legacyProfile'
import { deserializeRecord, serializeRecord } from './sessionRecordText'

const number = fc.oneof(fc.constantFrom(0, 1, 2000, 2001, 2 ** 31, 2 ** 32 - 1), fc.nat())
const key = fc.oneof(
  fc.uint8Array({ minLength: 33, maxLength: 33 }).map((bytes) => Uint8Array.of(5, ...bytes.slice(1))),
  fc.uint8Array({ maxLength: 40 }),
)

/** Well-formed in itself, with whatever a hostile sender may write into it. */
const ratchetMessage = fc
  .record({ ephemeralKey: key, counter: number, previousCounter: number, ciphertext: fc.uint8Array({ maxLength: 64 }) })
  .map((fields) =>
    legacyOmemoProfile.frameMessage(
      legacyOmemoProfile.encodeInner({
        ...fields,
        ephemeralKey: new Uint8Array(fields.ephemeralKey),
        ciphertext: new Uint8Array(fields.ciphertext),
      }),
      new Uint8Array(8),
    ),
  )
const keyExchange = fc
  .record({
    preKeyId: fc.option(number, { nil: undefined }),
    signedPreKeyId: number,
    baseKey: key,
    identityKey: key,
    message: ratchetMessage,
  })
  .map((fields) =>
    legacyOmemoProfile.encodeKeyExchange({
      ...fields,
      baseKey: new Uint8Array(fields.baseKey),
      identityKey: new Uint8Array(fields.identityKey),
    }),
  )

async function friends(): Promise<[TestDevice, TestDevice]> {
  const [anna, boris] = [await testDevice('anna@example.test'), await testDevice('boris@example.test')]
  await anna.greet(boris, 0)
  await boris.read(anna, await anna.write(boris, 'hello'))
  await anna.read(boris, await boris.write(anna, 'hello'))
  return [anna, boris]
}

test('no damaged or invented message changes the keys, and the next real one opens', async () => {
  const [anna, boris] = await friends()
  const real = fromBase64((await anna.write(boris, 'real')).body)
  // The first byte only names versions, of which several will do.
  const mutated = fc
    .array(fc.tuple(fc.integer({ min: 1, max: real.length - 1 }), fc.integer({ min: 1, max: 255 })), {
      minLength: 1,
      maxLength: 4,
    })
    .map((changes) => {
      const copy = real.slice()
      for (const [at, by] of changes) copy[at]! ^= by
      return copy
    })
    .filter((copy) => copy.some((byte, at) => byte !== real[at]))
  const truncated = fc.nat(real.length - 1).map((length) => real.slice(0, length))
  const anything = fc.uint8Array({ maxLength: 300 }).map((bytes) => new Uint8Array(bytes))
  const before = await boris.ask({ op: 'dumpSnapshot' })
  await fc.assert(
    fc.asyncProperty(
      fc.oneof(mutated, truncated, ratchetMessage, keyExchange, anything),
      fc.boolean(),
      async (bytes, prekey) => {
        await expect(boris.read(anna, { body: toBase64(bytes), prekey } as never)).rejects.toThrow()
      },
    ),
    tries(150),
  )
  expect(await boris.ask({ op: 'dumpSnapshot' })).toEqual(before)
  expect(await boris.read(anna, { body: toBase64(real), prekey: false } as never)).toBe('real')
})

test('a stored session record of any shape is refused or read whole', () => {
  fc.assert(
    fc.property(
      fc.oneof(
        fc.json(),
        fc.string(),
        fc.json().map((text) => `{"version":"v2","sessions":{"a":${text}}}`),
      ),
      (text) => {
        let record
        try {
          record = deserializeRecord(text)
        } catch {
          return
        }
        const stored = serializeRecord(record)
        expect(serializeRecord(deserializeRecord(stored))).toBe(stored)
      },
    ),
    tries(500),
  )
})
