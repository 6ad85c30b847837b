/*
 * Checks the memory store against real `localStorage`: what text is accepted, how edits from
 * another window are noticed, what the limit stops and how damaged data is treated. Some tests
 * write the stored form directly, so they also pin down its key and shape.
 */
import { afterEach, expect, test } from 'vitest'
import { type MemoryItem, readMemoryItems, removeMemoryItem, saveMemory } from '@/assistant/memory/memoryRecords'

const anna = 'anna@kavinta.test'
const key = `tremzor.tre.memory.v1:${anna}`
afterEach(() => localStorage.clear())

const items = () => readMemoryItems(anna)!
/**
 * Bypasses `saveMemory`, as a write from another window would.
 */
const store = (list: unknown[]) => localStorage.setItem(key, JSON.stringify({ v: 1, items: list }))

// A jid with a resource shares the memory of the bare one. Outer spaces go, inner ones stay, and
// letter case doesn't make a text different. The last text, at 301 characters, is one over the
// limit.
test('keeps records of one line each', () => {
  expect(saveMemory(`${anna}/phone`, ' код  подъезда ')).toEqual({ ok: true })
  expect(items()).toMatchObject([{ text: 'код  подъезда' }])
  expect(saveMemory(anna, 'КОД  подъезда')).toEqual({ ok: false, reason: 'duplicate' })
  for (const text of [' ', 'две\nстроки', 'я'.repeat(301)])
    expect(saveMemory(anna, text)).toEqual({ ok: false, reason: 'invalid' })
  expect(saveMemory('nobody', 'хлеб')).toEqual({ ok: false, reason: 'invalid' })
  expect(readMemoryItems('boris@kavinta.test')).toEqual([])
})

test('a record that another window changed is neither overwritten nor removed', () => {
  store([{ id: 'a', text: 'новое' }])
  const shown: MemoryItem = { id: 'a', text: 'старое' }
  expect(saveMemory(anna, 'моё', shown)).toEqual({ ok: false, reason: 'changed' })
  expect(removeMemoryItem(anna, shown)).toBe(false)
  expect(saveMemory(anna, 'моё', items()[0])).toEqual({ ok: true })
  expect(items()).toEqual([{ id: 'a', text: 'моё' }])
  expect(removeMemoryItem(anna, items()[0]!)).toBe(true)
  // Removing the last record removes the key as well, with no empty list left behind.
  expect(localStorage.getItem(key)).toBeNull()
})

test('a full memory still lets records change', () => {
  // The ids run from a0 to a39, but 39 % 39 is 0, so the last text repeats the first: a stored
  // duplicate must not make the list unreadable.
  store(Array.from({ length: 40 }, (_, place) => ({ id: `a${place}`, text: `запись ${place % 39}` })))
  expect(saveMemory(anna, 'ещё одна')).toEqual({ ok: false, reason: 'limit' })
  expect(saveMemory(anna, 'другая', items()[3])).toEqual({ ok: true })
})

// In turn: broken JSON, a wrong shape, an empty record, an id with a space, and a text longer than
// the 80,000 characters that are read.
test.each([
  '{',
  '[]',
  '{"v":1,"items":[null]}',
  '{"v":1,"items":[{"id":"a b","text":"x"}]}',
  `"${'x'.repeat(80_000)}"`,
])('leaves a damaged list alone: %.40s', (text) => {
  localStorage.setItem(key, text)
  expect(readMemoryItems(anna)).toBeNull()
  expect(saveMemory(anna, 'хлеб')).toEqual({ ok: false, reason: 'unavailable' })
  expect(localStorage.getItem(key)).toBe(text)
})
