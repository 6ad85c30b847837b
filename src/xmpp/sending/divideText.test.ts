import { expect, test } from 'vitest'
import { divideText } from '@/xmpp/sending/divideText'

const size = (text: string) => new TextEncoder().encode(text).length

test.each([
  ['a short text stays as it is', ' да\n', [' да\n']],
  ['at a paragraph, though lines follow', `${'a'.repeat(15_000)}\n\n${'b\n'.repeat(4000)}`, [15_000, 8000]],
  ['at a line, and its indentation stays', `${'a '.repeat(9000)}\n  ${'b '.repeat(4000)}`, [18_000, 8002]],
  ['at a space', `${'я'.repeat(9000)} ${'я'.repeat(5000)}`, [9000, 5000]],
  ['anywhere when there is no gap', 'x'.repeat(50_000), [20_000, 20_000, 10_000]],
  ['never inside a letter', `${'x'.repeat(19_999)}я`, [19_999, 1]],
  ['never inside a joined emoji', `${'x'.repeat(19_990)}👩‍👩‍👧${'y'.repeat(9)}`, [19_990, 17]],
  ['a blank half is nothing to send', `${'x'.repeat(19_000)}\n${' '.repeat(9000)}`, [19_000]],
])('%s', (_name, text, expected) => {
  const parts = divideText(text)
  expect(typeof expected[0] === 'number' ? parts.map((part) => part.length) : parts).toEqual(expected)
  for (const part of parts) expect(size(part)).toBeLessThanOrEqual(20_000)
  expect(parts.join('').replace(/\s/g, '')).toBe(text.replace(/\s/g, ''))
})
