import { expect, test } from 'vitest'
import { encodeMediaDescriptor, parseMediaDescriptor } from '@/xmpp/receiving/mediaDescriptor'

const file = { body: 'aesgcm://share.test/a.bin#00', name: 'Фото.jpg', mime: 'image/jpeg', kind: 'image' }
const PREFIX = 'urn:tremzor:media:1\n'

test('a descriptor is read as it was written, unknown keys aside', () => {
  expect(parseMediaDescriptor(encodeMediaDescriptor(file))).toEqual(file)
  expect(parseMediaDescriptor(PREFIX + JSON.stringify({ ...file, more: 1 }))).toEqual(file)
  expect(parseMediaDescriptor('Привет')).toBeUndefined()
})

test('its limit is exact', () => {
  const padded = (length: number) => {
    const text = encodeMediaDescriptor({ ...file, body: 'aesgcm://' })
    return encodeMediaDescriptor({ ...file, body: `aesgcm://${'a'.repeat(length - text.length)}` })
  }
  expect(parseMediaDescriptor(padded(32_768))).toBeDefined()
  expect(() => parseMediaDescriptor(padded(32_769))).toThrow('Encrypted media descriptor is too large')
})

test.each([
  ['[]'],
  ['null'],
  [JSON.stringify({ ...file, body: 'https://share.test/a' })],
  [JSON.stringify({ ...file, mime: 'x'.repeat(257) })],
  [JSON.stringify({ ...file, kind: undefined })],
])('refuses %s', (json) => {
  expect(() => parseMediaDescriptor(PREFIX + json)).toThrow('Invalid encrypted media descriptor')
})
