/*
 * Checks the ledger's judgements on small hand-made chats. One table feeds `compare` a list of
 * written texts and the rows a device shows, and expects the kinds of findings in the order they
 * arise. The other tests cover the checks that need the server's word, repeats seen along the way,
 * and the planning of faults from a seed.
 */
import { expect, test } from 'vitest'
import { planFaults, ALL_FAULTS } from './faults'
import { compare, misplaced, overclaims, repeats, type Written } from './ledger'
import { seededRandom } from '@/core/testing/seededRandom'
import type { Row } from './readRows'

/**
 * The id follows from the name, just as in `row`, so a text and its row match by both unless a
 * case overrides one of them.
 */
const text = (name: string, at: number, more?: Partial<Written>): Written => ({
  writer: 'anna',
  text: name,
  id: `id-${name}`,
  at,
  inRoom: false,
  ...more,
})
/**
 * `a` and `b` are 500 ms apart, within the free second, so they may swap; `c` comes 1500 ms after
 * `b` and may not.
 */
const written = [
  text('old', 0),
  text('a', 5000),
  text('b', 5500),
  text('c', 7000),
  text('again', 9000, { again: true }),
  text('deleted', 9000, { deleted: true }),
]
const row = (name: string, more?: Partial<Row>): Row => ({
  id: `id-${name}`,
  text: name,
  mine: false,
  state: '',
  ...more,
})
const rows = (names: string) => names.split(' ').map((name) => row(name))
/**
 * Keeps the id and loses the text, so `compare` can tell only by the id which text was meant.
 */
const locked = (name: string) => row(name, { text: '🔒' })

test.each<[string, Row[], string[]]>([
  ['all that it owes', rows('a b c again'), []],
  ['texts within a second, or sent again by hand, in another order', rows('again b a c'), []],
  ['a locked text from before its time', [locked('old'), ...rows('a b c again')], []],
  ['one text less', rows('a c again'), ['lost']],
  ['a text once more under another id', [...rows('a b c again'), row('b', { id: 'other' })], ['twice']],
  ['a locked copy beside the readable one', [...rows('a b c again'), locked('b')], ['twice']],
  ['a text from before its time twice', rows('old old a b c again'), ['twice']],
  ['a locked text', [locked('a'), ...rows('b c again')], ['unreadable']],
  ['something that nobody wrote', [locked('unknown'), ...rows('a b c again')], ['unreadable']],
  ['a later text first', rows('a c b again'), ['out of order']],
  ['a text that its writer deleted', [...rows('a b c again deleted')], ['not deleted']],
  ['an edited text as it was', [row('a', { text: 'a before' }), ...rows('b c again')], ['unreadable']],
  ['a bubble that still waits', [row('a', { mine: true, state: 'Ждём' }), ...rows('b c again')], ['wrong claims']],
])('a new device shows %s', (_, shown, kinds) => {
  // `old` at 0 lies before the device's time and isn't owed, so its absence is no loss, but
  // showing it twice still counts.
  const findings = compare(written, { reader: 'boris2', rows: shown, owes: ({ at, deleted }) => !deleted && at > 1000 })
  expect(findings.map(({ kind }) => kind)).toEqual(kinds)
})

test('a bubble may say what the server knows, and no more', () => {
  const server = { has: (id: string) => id !== 'id-unsent', wasRead: (id: string) => id === 'id-read' }
  const bubbles = ['read', 'unread', 'unsent'].flatMap((name) =>
    ['Шифруем и отправляем', 'На сервере', 'Прочитано'].map((state) => row(name, { mine: true, state })),
  )
  // The first state claims nothing about the server, so of nine bubbles three are wrong.
  expect(overclaims('anna', bubbles, server).map((finding) => finding.text)).toEqual([
    'unread: Прочитано',
    'unsent: На сервере',
    'unsent: Прочитано',
  ])
})

test('a text stands below what the server took before it, also somebody else’s', () => {
  // An unknown id has no time and is passed over. `crossing` is 500 ms older than `answer` above
  // it, within the 2000 allowed; `question` is 3000 older.
  const tookAt = (id: string) => ({ 'id-question': 5000, 'id-answer': 8000, 'id-crossing': 7500 })[id]
  const find = (names: string) => misplaced('boris', rows(names), { tookAt }).map(({ id }) => id)
  expect(find('question unknown answer crossing')).toEqual([])
  expect(find('answer crossing question')).toEqual(['id-question'])
})

test('a text that stands twice along the way is found; locked ones only look alike', () => {
  const shown = [locked('x'), ...rows('a b'), locked('y'), row('a', { id: 'other' })]
  expect(repeats('anna', shown, (each) => each !== '🔒').map(({ id }) => id)).toEqual(['other'])
})

test('a seed repeats the faults, and even a short run has every kind', () => {
  // Each call needs a fresh generator: a shared one would go on with its sequence and give another
  // plan.
  const plan = () => planFaults(ALL_FAULTS, 9, seededRandom(5))
  expect(plan()).toEqual(plan())
  expect(new Set(plan())).toEqual(new Set(ALL_FAULTS))
})
