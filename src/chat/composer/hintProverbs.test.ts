import { expect, test } from 'vitest'
import { hintProverbs } from '@/chat/composer/hintProverbs'
import { loadHintProverbs, pickHintProverb } from '@/chat/composer/pickHintProverb'

test('the sayings are 1200 different lines that fit the field', () => {
  expect(new Set(hintProverbs).size).toBe(1200)
  const lengths = hintProverbs.map((saying) => saying.length)
  expect(Math.min(...lengths)).toBeGreaterThanOrEqual(12)
  expect(Math.max(...lengths)).toBeLessThanOrEqual(48)
  expect(lengths.filter((length) => length <= 42)).toHaveLength(1052)
  expect(hintProverbs.filter((saying) => saying.endsWith('.'))).toHaveLength(1188)
})

test('a new saying is another one', async () => {
  await loadHintProverbs()
  let saying = pickHintProverb()
  for (let n = 0; n < 300; n++) {
    const next = pickHintProverb(saying)
    expect(next).not.toBe(saying)
    saying = next
  }
})
