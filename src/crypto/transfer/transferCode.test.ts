import { expect, it } from 'vitest'
import { encodeTransferCode, parseTransferCode } from './transferCode'

const payload = { id: '0123456789abcdef0123456789abcdef', k: 'BASE-64_url', fp: 'AB'.repeat(32) }
const code = encodeTransferCode(payload)

it.each([
  ['alone', code],
  ['inside other words', `Вот код: ${code}. Спасибо!`],
  ['before words in the same letters', `code ${code} thanks`],
  ['broken over lines', code.replace(/.{40}/g, '$&\r\n  ')],
])('reads a code %s', (_where, text) => expect(parseTransferCode(text)).toEqual(payload))

it.each([
  ['another text', 'https://kavinta.test/'],
  ['a short id', encodeTransferCode({ ...payload, id: '0123456789abcde' })],
  ['a cut code', code.slice(0, 60)],
  ['no key', encodeTransferCode({ id: payload.id } as typeof payload)],
])('refuses %s', (_what, text) => expect(parseTransferCode(text)).toBeNull())
