import { expect, test } from 'vitest'
import { geoIcon, geoIcons } from '@/media/map/mapIcons'

test('has 123 icons with a picture and a label each, the own set first', () => {
  expect(new Set(geoIcons.map(({ id }) => id)).size).toBe(123)
  expect(new Set(geoIcons.map(({ emoji }) => emoji)).size).toBe(123)
  for (const { emoji, label } of geoIcons) {
    expect(emoji).toMatch(/^\p{Emoji}\uFE0F?$/u)
    expect(label).toMatch(/^[А-ЯЁ][А-Яа-яё]+$/)
  }
  expect(geoIcons.map(({ ours }) => ours === true)).toEqual(geoIcons.map((_, place) => place < 11))
})

test('an unknown id has the first icon', () => {
  expect(geoIcon('planet').emoji).toBe('🪐')
  for (const id of ['nope', '', undefined]) expect(geoIcon(id).emoji).toBe('💩')
})
