import { expect, test } from 'vitest'
import { safeDownloadName, sanitizeFileName } from '@/core/platform/safeFileName'

test.each([
  ['a/b\\c.txt', 'c.txt'],
  ['../../etc/passwd', 'passwd'],
  ['  ..', 'file'],
  ['___', 'file'],
  [7, 'file'],
  ['report. ', 'report'],
  ['CON.txt', '_CON.txt'],
  ['com1', '_com1'],
  ['con1.txt', 'con1.txt'],
  ['invoice\u202egpj.exe', 'invoice_gpj.exe'],
  ['a:b?.txt\n', 'a_b_.txt_'],
  ['x'.repeat(195) + '.jpeg', 'x'.repeat(175) + '.jpeg'],
  ['x'.repeat(190) + '.' + 'y'.repeat(16), 'x'.repeat(180)],
])('%j becomes %j', (name, safe) => {
  expect(sanitizeFileName(name)).toBe(safe)
})

test('a download without a name gets one', () => {
  expect(safeDownloadName(' ', 5)).toBe('tremzor-5.bin')
})

test('a name of a megabyte takes no time', () => {
  expect(sanitizeFileName(`${'. '.repeat(500_000)}x.txt`)).toHaveLength(4)
})
