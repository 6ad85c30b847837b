import { expect, test } from 'vitest'
import { formatFingerprintLines, splitFingerprint } from '@/crypto/screens/fingerprintLines'

const groups = ['11111111', '22222222', '33333333', '44444444', 'AAAAAAAA', 'BBBBBBBB', 'CCCCCCCC', 'DDDDDDDD']
const lines = ['11111111 22222222 33333333 44444444', 'AAAAAAAA BBBBBBBB CCCCCCCC DDDDDDDD']

test.each([
  [groups.join(' '), lines, lines],
  [groups.join('').toLowerCase(), lines, lines],
  ['(device 7 – ключ недоступен)', ['(device 7 – ключ недоступен)', ''], ['(device 7 –', 'ключ недоступен)']],
  ['(device 7)', ['(device 7)', ''], ['(device 7)', '']],
])('%s reads in two lines', (text, whole, narrow) => {
  expect(formatFingerprintLines(text)).toEqual(whole)
  expect(splitFingerprint(text)).toEqual(narrow)
})
