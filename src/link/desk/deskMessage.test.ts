import fc from 'fast-check'
import { expect, test } from 'vitest'
import { tries } from '@/core/testing/tries'
import { parseDeskMessage } from '@/link/desk/deskMessage'

const parse = (message: unknown) => parseDeskMessage(JSON.stringify(message))
const screens = (count: number) => Array.from({ length: count }, (_, n) => ({ id: `screen:${n}`, name: `№ ${n}` }))

test('what is accepted comes out clean, with its own fields only', () => {
  const cases: [given: object, taken: object][] = [
    [
      { t: 'ptr', x: 0, y: 1, b: 6, admin: true },
      { t: 'ptr', x: 0, y: 1, b: 6 },
    ],
    [
      { t: 'mons', items: screens(9) },
      { t: 'mons', items: screens(8) },
    ],
    [
      { t: 'mons', items: [{ id: 'screen:1', name: '\u0001\n' }] },
      { t: 'mons', items: [{ id: 'screen:1', name: 'Монитор' }] },
    ],
    [
      { t: 'text', text: '\u0000дом\u007F\n' },
      { t: 'text', text: 'дом' },
    ],
    [
      { t: 'chat', text: ' раз\n\tдва\u0007 ' },
      { t: 'chat', text: 'раз\n\tдва' },
    ],
    [
      { t: 'clip', text: ' \u0000 ' },
      { t: 'clip', text: ' \u0000 ' },
    ],
    [
      { t: 'clip', text: '"\n'.repeat(8000) }, // each sign takes two
      { t: 'clip', text: '"\n'.repeat(8000) },
    ],
    [
      { t: 'file', id: 'abc123', name: 'foto\u202Egpj.exe', size: 1 },
      { t: 'file', id: 'abc123', name: 'fotogpj.exe', size: 1 },
    ],
    [
      { t: 'file', id: 'abc123', name: '\u0001a/../b\\c.txt', size: 1 },
      { t: 'file', id: 'abc123', name: 'a/../b\\c.txt', size: 1 },
    ],
    [
      { t: 'wheel', x: 0.5, y: 0.5, dx: 0, dy: -2400 },
      { t: 'wheel', x: 0.5, y: 0.5, dx: 0, dy: -2400 },
    ],
    [
      { t: 'key', code: 'NumpadEnter', down: false },
      { t: 'key', code: 'NumpadEnter', down: false },
    ],
  ]
  for (const [given, taken] of cases) expect(parse(given)).toEqual(taken)
})

test('what breaks a rule is dropped', () => {
  const refused: unknown[] = [
    [],
    'watch',
    { t: 'toString' },
    { t: 'mons', items: [] },
    { t: 'mons', items: [...screens(1), { id: 'window:2', name: 'Окно' }] },
    { t: 'mons', items: [null] },
    { t: 'watch', id: 'screen:' },
    { t: 'watch', id: 'screen:1\n' },
    { t: 'arm', on: 1 },
    { t: 'ptr', x: 0.5, y: 0.5, b: 7 },
    { t: 'ptr', x: 1.0001, y: 0.5, b: 0 },
    { t: 'ptr', x: 0.5, b: 0 },
    { t: 'wheel', x: 0.5, y: 0.5, dx: 0, dy: 0 },
    { t: 'wheel', x: 0.5, y: 0.5, dx: 0, dy: 2401 },
    { t: 'key', code: 'F13', down: true },
    { t: 'key', code: 'toString', down: true },
    { t: 'text', text: 'я'.repeat(129) },
    { t: 'chat', text: '\t\n' },
    { t: 'clip', text: '' },
    { t: 'clip', text: 'я'.repeat(16_001) },
    { t: 'file', id: 'ABC123', name: 'a', size: 1 },
    { t: 'file', id: 'abc123', name: '\u0001', size: 1 },
    { t: 'file', id: 'abc123', name: 'a', size: 104_857_601 },
    { t: 'chunk', id: 'abc123', i: 12_001, b64: 'AA==' },
    { t: 'chunk', id: 'abc123', i: 0, b64: 'A-' },
    { t: 'file-end', id: 'abc123', n: 0 },
    { t: 'quality', q: 'constructor' },
  ]
  expect(refused.filter((message) => parse(message) !== null)).toEqual([])
  for (const frame of ['{', ' '.repeat(20_001), new ArrayBuffer(8), `{"t":"ptr","x":1e999,"y":0,"b":0}`])
    expect(parseDeskMessage(frame)).toBe(null)
})

test('hostile messages are taken clean or not at all', () => {
  const value = fc.oneof(fc.jsonValue(), fc.constantFrom('screen:1', 'abc123', 0, 1, true, 'KeyA', '__proto__'))
  const message = fc.record(
    {
      t: fc.constantFrom('mons', 'watch', 'ptr', 'wheel', 'key', 'text', 'file', 'chunk', 'file-end', 'chat', 'arm'),
      ...Object.fromEntries(['id', 'x', 'y', 'b', 'dx', 'dy', 'code', 'down', 'text', 'on'].map((key) => [key, value])),
      ...Object.fromEntries(['items', 'name', 'size', 'i', 'n', 'b64'].map((key) => [key, value])),
    },
    { requiredKeys: ['t'] },
  )
  fc.assert(
    fc.property(message, (given) => {
      const taken = parse(given)
      expect(taken && parse(taken)).toEqual(taken) // clean already
    }),
    tries(300),
  )
})
