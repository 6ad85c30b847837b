import { expect, test } from 'vitest'
import { concatBytes } from '@/core/bytes'
import { decryptOmemoPayload, payloadCacheAddress, sealOmemoPayload } from './omemoPayload'

test.each([
  ['Привет, 👋', 'Привет, 👋'],
  ['', ''],
  ['  a \t b\t', 'a \t b'],
  [' \t ', ''],
  ['\ntext\n', '\ntext\n'],
])('%j opens as %j, wherever the sender put the tag', async (text, opened) => {
  const { keyAndTag, iv, payload } = await sealOmemoPayload(text)
  expect([keyAndTag.length, iv.length, payload.length]).toEqual([32, 12, new TextEncoder().encode(text).length])
  expect(await decryptOmemoPayload(keyAndTag, iv, payload)).toBe(opened)
  const [key, tag] = [keyAndTag.slice(0, 16), keyAndTag.slice(16)]
  expect(await decryptOmemoPayload(key, iv, concatBytes(payload, tag))).toBe(opened)
})

test('a changed tag or a short key opens nothing', async () => {
  const { keyAndTag, iv, payload } = await sealOmemoPayload('text')
  await expect(decryptOmemoPayload(keyAndTag.slice(0, 15), iv, payload)).rejects.toThrow('OMEMO AES key too short: 15')
  keyAndTag[31]! ^= 1
  await expect(decryptOmemoPayload(keyAndTag, iv, payload)).rejects.toThrow()
})

test('a stored key is found under the bare addresses of sender and chat', async () => {
  const context = {
    sender: 'Anna@example.test/phone',
    senderDevice: 7,
    destination: 'boris@example.test',
    group: false,
  }
  expect(await payloadCacheAddress(context, 'aXY=', 'cGF5')).toBe(
    'v2:88acfdeb4e8b25e97e3271030f8fca31412834789e53ede84f2c2d82409ce416',
  )
  await expect(payloadCacheAddress({ ...context, senderDevice: 0 }, 'aXY=', 'cGF5')).rejects.toThrow(
    'Invalid authenticated payload context',
  )
})
