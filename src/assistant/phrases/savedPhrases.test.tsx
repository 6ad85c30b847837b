import { afterEach, expect, test } from 'vitest'
import type { AssistantAction } from '@/assistant/commands/assistantIntent'
import { findPhrase, phrasesOfAccount, removePhrase, savePhrase } from '@/assistant/phrases/savedPhrases'

const anna = 'anna@kavinta.test'
const key = `tremzor.tre.phrases.v1:${anna}`
const work: AssistantAction = { kind: 'focus', minutes: 45 }
afterEach(() => localStorage.clear())

test("a phrase is found by its words, and is nobody else's", () => {
  expect(savePhrase(`${anna}/phone`, '  За   работу ', work)).toMatchObject({
    ok: true,
    phrase: { phrase: 'За работу' },
  })
  expect(findPhrase(anna, ' за РАБОТУ')?.action).toEqual(work)
  savePhrase(anna, 'Пойдём!!!', work)
  expect(findPhrase(anna, 'пойдём')?.phrase).toBe('Пойдём!!!')
  expect(findPhrase('boris@kavinta.test', 'За работу')).toBeNull()
  expect(findPhrase(null, 'За работу')).toBeNull()
})

test('phrases differ by their letters, but not by their case', () => {
  savePhrase(anna, 'Все', work)
  expect(savePhrase(anna, 'ВСЕ', work)).toEqual({ ok: false, reason: 'duplicate' })
  expect(savePhrase(anna, 'Всё', work)).toMatchObject({ ok: true })
})

test('changes and goes, unless another window was faster', () => {
  savePhrase(anna, 'раз', work)
  const { id } = findPhrase(anna, 'раз')!
  expect(savePhrase(anna, 'Раз', { kind: 'note', id: 'n 1' }, id)).toMatchObject({ ok: true })
  expect(phrasesOfAccount(anna)).toEqual([{ id, phrase: 'Раз', action: { kind: 'note', id: 'n 1' } }])
  expect(removePhrase(anna, id)).toBe(true)
  expect(removePhrase(anna, id)).toBe(false)
  expect(savePhrase(anna, 'два', work, id)).toEqual({ ok: false, reason: 'missing' })
  expect(localStorage.getItem(key)).toBeNull()
})

test('a full list still lets phrases change', () => {
  const phrases = Array.from({ length: 40 }, (_, place) => ({
    id: `p${place}`,
    phrase: `фраза ${place}`,
    action: work,
  }))
  localStorage.setItem(key, JSON.stringify({ v: 1, phrases }))
  expect(savePhrase(anna, 'ещё', work)).toEqual({ ok: false, reason: 'limit' })
  expect(savePhrase(anna, 'ещё', work, 'p7')).toMatchObject({ ok: true })
})

test.each<unknown>([
  { kind: 'focus', minutes: 0 },
  { kind: 'focus', minutes: 181 },
  { kind: 'chat', id: 'boris' },
  { kind: 'chat', id: 'boris@kavinta.test/phone' },
  { kind: 'cabin', id: '' },
  { kind: 'note', id: '\u0007' },
  { kind: 'settings', section: '__proto__' },
  { kind: 'navigate', destination: { kind: 'screen', screen: 'nowhere' } },
  { kind: 'navigate' },
  null,
])('%o is no action: neither saved nor read', (action) => {
  expect(savePhrase(anna, 'слово', action as AssistantAction)).toEqual({ ok: false, reason: 'invalid' })
  const text = JSON.stringify({ v: 1, phrases: [{ id: 'a', phrase: 'слово', action }] })
  localStorage.setItem(key, text)
  expect(phrasesOfAccount(anna)).toEqual([])
  expect(savePhrase(anna, 'другое', work)).toEqual({ ok: false, reason: 'unavailable' })
  expect(localStorage.getItem(key)).toBe(text)
})
