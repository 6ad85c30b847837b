/*
 * Feeds random stored text to the timers, the phrases and the memory, and checks that each store
 * either adds a record properly or leaves the text as it was. The generators build records that
 * are nearly right, since pure noise would seldom get past parsing.
 */
import fc from 'fast-check'
import { afterEach, expect, test } from 'vitest'
import { readMemoryItems, saveMemory } from '@/assistant/memory/memoryRecords'
import { phrasesOfAccount, savePhrase } from '@/assistant/phrases/savedPhrases'
import { readTimers, startNamedTimer, timerStorageKey } from '@/assistant/timers/namedTimers'
import { tries } from '@/core/testing/tries'

const anna = 'anna@kavinta.test'
afterEach(() => localStorage.clear())

/**
 * The few fixed words double as ids and kinds, so repeated ids and plausible records turn up
 * often.
 */
const value = fc.oneof(
  fc.constantFrom(null, 0, -1, 1.5, 1e308, '', '__proto__', 'running', 'paused', 'due', 'focus', 'note', 'a', 'b'),
  fc.integer({ min: 1, max: 90_000_000 }),
  fc.string(),
)
const action = fc.dictionary(fc.constantFrom('kind', 'id', 'minutes', 'section', 'destination'), value)
const entry = fc.dictionary(
  fc.constantFrom('id', 'name', 'kind', 'deadline', 'remainingMs', 'phrase', 'action', 'text', '__proto__'),
  fc.oneof(value, action),
)
const list = fc.array(fc.oneof(entry, value), { maxLength: 5 })
/**
 * Three of four records have version 1. Every record holds all three lists, so one text suits each
 * store.
 */
const stored = fc
  .record({ v: fc.constantFrom(1, 1, 1, 2), timers: list, phrases: list, items: list })
  .map((record) => JSON.stringify(record))

/**
 * `name` is also part of the storage key that the test builds, so it must match the key its store
 * uses.
 */
const stores = [
  { name: 'timers', read: () => readTimers(timerStorageKey(anna)!), add: () => startNamedTimer(anna, 60, 'чай') },
  {
    name: 'phrases',
    read: () => phrasesOfAccount(anna),
    add: () => savePhrase(anna, 'работаем', { kind: 'focus', minutes: 5 }),
  },
  { name: 'memory', read: () => readMemoryItems(anna), add: () => saveMemory(anna, 'купить хлеб') },
]

test('whatever was stored, it is read or left alone', async () => {
  await fc.assert(
    fc.asyncProperty(fc.oneof({ weight: 9, arbitrary: stored }, fc.string()), async (text) => {
      for (const { name, read, add } of stores) {
        const key = `tremzor.tre.${name}.v1:${anna}`
        localStorage.setItem(key, text)
        // An unreadable list counts as empty: if adding succeeds all the same, exactly one record
        // must be there.
        const before = read()?.length ?? 0
        if ((await add()).ok) expect(read()).toHaveLength(before + 1)
        else expect(localStorage.getItem(key)).toBe(text)
      }
    }),
    tries(200),
  )
})
