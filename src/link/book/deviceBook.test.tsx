/*
 * Checks the book of device cards that is kept in `localStorage` for each account. The tests pass
 * the time in, so the limits of a week can be tried to the millisecond without a fake clock. They
 * go from single cards through disputed numbers and a closed book to a storage that fails or holds
 * damaged data.
 */
import fc from 'fast-check'
import { beforeEach, expect, it, vi } from 'vitest'
import { tries } from '@/core/testing/tries'
import {
  findLinkCard,
  getLinkCards,
  isLinkIdConflicted,
  type LinkCard,
  loadLinkBook,
  storeLinkCard,
  subscribeLinkBook,
} from '@/link/book/deviceBook'

const ME = 'anna@kavinta.test'
/**
 * The account's address is percent-encoded in the key, so "@" shows up as "%40".
 */
const KEY = 'tremzor.link.book.v2:anna%40kavinta.test'
const NOW = 1_767_000_000_000
const DAY = 24 * 3_600_000

const card = (fields: Partial<LinkCard> = {}): LinkCard => ({
  id: '123456789',
  jid: 'boris@kavinta.test',
  kind: 'windows',
  open: true,
  at: NOW,
  ...fields,
})
/**
 * By default the clock stands at the card's own time, so a card is neither old nor from the future
 * unless a test says so.
 */
const store = (fields: Partial<LinkCard> = {}, now = fields.at ?? NOW) => storeLinkCard(ME, card(fields), now)

beforeEach(() => localStorage.clear())

// The last two rows miss the limits by one millisecond each: a card may be dated now at the
// latest, and seven days back at the earliest.
it.each([
  ['a kind that nobody has', { kind: 'mac' as never }],
  ['eight digits', { id: '12345678' }],
  ['an address with two ats', { jid: 'a@b@c' }],
  ['a time to come', { at: NOW + 1 }],
  ['a card of last week', { at: NOW - 7 * DAY - 1 }],
])('ignores %s', (_name, fields) => {
  expect(storeLinkCard(ME, card(fields), NOW)).toBe('ignored')
  expect(localStorage.length).toBe(0)
})

it('keeps one card a device, the newest, for seven days', () => {
  expect(store({ kind: 'web', open: false, at: NOW - 5 })).toBe('stored')
  // The address differs in case and has a resource at its end, yet counts as the same person: this
  // replaces the older card and raises no conflict.
  expect(store({ jid: 'Boris@kavinta.test/desk' })).toBe('stored')
  expect(getLinkCards(ME, NOW)).toEqual([card()])
  // Exactly seven days still count; one millisecond more and the card is gone.
  expect(findLinkCard(ME, '123456789', NOW + 7 * DAY)).toEqual(card())
  expect(getLinkCards(ME, NOW + 7 * DAY + 1)).toEqual([])
})

it('a number that two people claim belongs to nobody until a week after the last claim', () => {
  store()
  store({ id: '111111111' })
  // The second claim takes the number from the first owner too; the other device's card isn't
  // touched.
  expect(store({ jid: 'mallory@kavinta.test', at: NOW + DAY })).toBe('ambiguous')
  expect(getLinkCards(ME, NOW + DAY).map(({ id }) => id)).toEqual(['111111111'])
  // The first owner's new claim doesn't win the number back. It starts the week again: day 2 plus
  // seven days makes day 9, the last moment of the conflict.
  expect(store({ at: NOW + 2 * DAY })).toBe('ambiguous')
  expect(isLinkIdConflicted(ME, '123456789', NOW + 9 * DAY)).toBe(true)
  expect(isLinkIdConflicted(ME, '123456789', NOW + 9 * DAY + 1)).toBe(false)
})

it('too many claims close the whole book for a week', () => {
  // Numbers from 200000000 upwards: nine digits, and none of them equal to the card's own.
  const claimed = (count: number) => Array.from({ length: count }, (_, i) => ({ id: String(2e8 + i), at: NOW }))
  // The stored end of the closure is eight days away, more than the week a closure lasts, and with
  // 80 claims the book still opens.
  const book = { version: 2, cards: [card()], conflicts: claimed(80), quarantinedUntil: NOW + 8 * DAY }
  localStorage.setItem(KEY, JSON.stringify(book))
  expect(getLinkCards(ME, NOW)).toHaveLength(1)
  localStorage.setItem(KEY, JSON.stringify({ ...book, conflicts: claimed(81) }))
  expect(getLinkCards(ME, NOW)).toEqual([])
  // While the book is closed even a number that it has never seen counts as disputed.
  expect(isLinkIdConflicted(ME, '999999999', NOW)).toBe(true)
  expect(store({ at: NOW + 1 })).toBe('ambiguous')
  // The card survives the closure: at this moment it is exactly seven days old and still valid.
  expect(loadLinkBook(ME, NOW + 7 * DAY).cards).toHaveLength(1)
})

it('goes on in memory while the storage refuses, and tells of each change, in other windows too', () => {
  const told = vi.fn()
  const stop = subscribeLinkBook(told)
  // Stands for a full storage: each write throws, while reading goes on as usual.
  const refused = vi.spyOn(localStorage, 'setItem').mockImplementation(() => {
    throw new Error('full')
  })
  expect(store()).toBe('stored')
  expect(getLinkCards(ME, NOW)).toHaveLength(1)
  refused.mockRestore()
  store({ id: '111111111' })
  // The first card was only in memory. The next write that succeeds brings it to the storage along
  // with the new one.
  expect(JSON.parse(localStorage.getItem(KEY)!)).toMatchObject({ cards: [{ id: '111111111' }, { id: '123456789' }] })
  dispatchEvent(new StorageEvent('storage', { key: KEY }))
  dispatchEvent(new StorageEvent('storage', { key: 'other' }))
  // Three calls: the store that couldn't be written, the one that could, and the event for this
  // book's key. The event for another key isn't passed on.
  expect(told).toHaveBeenCalledTimes(3)
  stop()
})

it('hostile: a damaged book is an empty one', () => {
  // Mixes arbitrary JSON, a whole card and a half one that has the right number but lacks the
  // other fields.
  const entry = fc.oneof(
    fc.jsonValue(),
    fc.constant(card()),
    fc.record({ id: fc.constant(card().id), at: fc.jsonValue() }),
  )
  const book = fc.record({
    version: fc.constant(2),
    cards: fc.oneof(fc.array(entry), fc.jsonValue()),
    conflicts: fc.oneof(fc.array(entry), fc.jsonValue()),
    quarantinedUntil: fc.jsonValue(),
  })
  fc.assert(
    fc.property(book, (stored) => {
      localStorage.setItem(KEY, JSON.stringify(stored))
      // An empty list passes as well, for a random conflict may rule the card out. What does come
      // back must be the one whole card.
      for (const found of getLinkCards(ME, NOW)) expect(found).toEqual(card())
    }),
    tries(30),
  )
  // The first text isn't JSON at all. The second holds a good card but is padded beyond 128,000
  // characters, and gives nothing either.
  for (const text of ['{', JSON.stringify({ version: 2, cards: [card()], conflicts: [], pad: 'x'.repeat(128_000) })]) {
    localStorage.setItem(KEY, text)
    expect(getLinkCards(ME, NOW)).toEqual([])
  }
})
