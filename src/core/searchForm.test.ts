import { expect, test } from 'vitest'
import { otherSpellings } from '@/core/searchForm'

test.each([
  ['Елка у Ани', 'Ёлка у Ани'],
  ['Ёлка у Ани', 'Елка у Ани'],
  ['Все ещё вместе', 'Всё ещё вместе'],
  ['Все еще вместе', 'Всё ещё вместе'],
])('whoever types %s finds %s', (typed, written) => {
  expect(otherSpellings(typed)).toContain(written)
})
