import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { redactLogData, redactLogText } from '@/core/log/redaction'

const hex = '0aF9'.repeat(16)
const token = `123456789:${'aB_-'.repeat(9)}`

beforeAll(() => void vi.stubGlobal('location', { origin: 'http://localhost:1' }))
afterAll(() => void vi.unstubAllGlobals())

test.each([
  [
    "<message to='b'><body xml:lang='ru'>тайна\n!</body></message>",
    "<message to='b'><body>[redacted]</body></message>",
  ],
  ['<x><secret a="1">s</secret></x>', '<x><secret>[redacted]</secret></x>'],
  ['put https://share.test/a?b=c "aesgcm://x/y#k"', 'put [private URL] "[private URL]"'],
  ['at Menu (http://localhost:1/assets/Menu-aB_-1.js:2:34)', 'at Menu (assets/Menu-aB_-1.js:2:34)'],
  ['https://share.test/assets/x.js?key=1', '[private URL]'],
  ['https://share.test/assets/anna-petrova.js', '[private URL]'],
  [`fingerprint ${hex}!`, 'fingerprint [redacted key]!'],
  [`${hex.slice(1)} stays`, `${hex.slice(1)} stays`],
  [`/bot${token}/getMe`, '/bot[redacted token]/getMe'],
  ['password = hunter2, user=bob', 'password = [redacted], user=bob'],
  [String.raw`{"passwordPlain": "a\"b c", "n": 1}`, '{"passwordPlain": [redacted], "n": 1}'],
  ["privKey:'a b';", 'privKey:[redacted];'],
])('%s', (text, expected) => {
  expect(redactLogText(text)).toBe(expected)
})

test('data is redacted by key at any depth, texts by their content', () => {
  const data = {
    name: 'TypeError',
    peer: { name: 'Боб', avatarUrl: 'x', passwordLen: 8, candidates: [1], urls: 2, nameless: true },
    list: ['token=abc', null, 7],
  }
  expect(redactLogData(data)).toEqual({
    name: 'TypeError',
    peer: {
      name: '[redacted]',
      avatarUrl: '[redacted]',
      passwordLen: '[redacted]',
      candidates: '[redacted]',
      urls: 2,
      nameless: true,
    },
    list: ['token=[redacted]', null, 7],
  })
})

test('a megabyte of tags takes no time, and one that stays open hides the rest', () => {
  expect(redactLogText(`a<body>${'<body>'.repeat(170_000)}`)).toBe('a<body>[redacted]</body>')
  expect(redactLogText('<secret a="<b"'.repeat(70_000))).toBe('<secret>[redacted]</secret>')
})
