import { expect, onTestFinished, test } from 'vitest'
import { createForwardPlaces } from '@/core/places/forwardPlaces'
import { placePage } from '@/core/places/messagePlaces'
import type { ChatMessage } from '@/core/session/chatMessage'
import { compareMessages, PLACE_STEP } from '@/core/session/messageOrder'
import { useSession } from '@/core/session/sessionStore'
import { messagesWith } from '@/core/session/storedMessages'

const SECOND = 1000
const text = (id: string, ts: number, place?: number): ChatMessage => ({
  id,
  from: 'boris@a.test',
  to: 'anna@a.test',
  body: id,
  ts,
  mine: false,
  ...(place !== undefined && { place: place * PLACE_STEP }),
})

/** The order of a chat after an archive page, oldest first, was placed in it. */
function after(known: ChatMessage[], page: string, before?: number): string {
  const placed = placePage(
    known.toSorted(compareMessages),
    page.split(' ').map((id) => text(id, Number(id) * SECOND)),
    { before },
  )
  const others = known.filter(({ id }) => !placed.some((message) => message.id === id))
  return [...others, ...placed]
    .toSorted(compareMessages)
    .map(({ id }) => id)
    .join(' ')
}

test.each<[string, ChatMessage[], string, string]>([
  ['a new chat', [], '1 2 3', '1 2 3'],
  ['what was missed comes between', [text('1', 0, 1000), text('4', 0, 4500)], '2 3 4', '1 2 3 4'],
  ['also without room', [text('1', 0, 1000), text('4', 0, 1000.5)], '1 2 3 4', '1 2 3 4'],
  [
    'one that stands wrong moves, the others stay',
    [text('2', 0, 900), text('1', 0, 901), text('3', 0, 902)],
    '1 2 3',
    '1 2 3',
  ],
  ['what came late was still said before the page', [text('1', 1000, 3500)], '2 3', '1 2 3'],
  ['so was what came live in the second in which the page begins', [text('1', 2800, 2800)], '2 3', '1 2 3'],
  [
    'a text that the page does not know stays below it',
    [text('9', 9000, 9000), text('2', 8000, 8000)],
    '1 2 3',
    '1 2 3 9',
  ],
])('%s', (_case, known, page, order) => {
  expect(after(known, page)).toBe(order)
})

test('a page that is read backwards ends before the one that was read last', () => {
  const known = [text('3', 0, 1000), text('4', 0, 1001)]
  expect(after(known, '1 2', 1000 * PLACE_STEP)).toBe('1 2 3 4')
  expect(placePage(known, [], { before: 1000 * PLACE_STEP })).toEqual([]) // it held read marks alone
})

test.each([
  ['nothing', []],
  ['much older ones', [text('1', 1000, 1000)]],
])(
  'a text without room in its second stays near it, so that others can be placed by their times: %s above',
  (_, older) => {
    const known = [...older, text('9', 9000, 9000)]
    const placed = placePage(known, [text('8', 9000)], { before: 9000 * PLACE_STEP })
    expect([...placed, text('7', 7000, 7000)].toSorted(compareMessages).map(({ id }) => id)).toEqual(['7', '8'])
  },
)

test('a page that repeats what was said in the same second lies below it', () => {
  const entry = (message: ChatMessage, id: string) => ({ ...message, stanzaIds: [{ by: 'anna@a.test', id }] })
  const known = [text('1', 2000, 2000), entry(text('2', 2100, 2100), 'first'), entry(text('3', 2300, 2300), 'second')]
  const page = [entry(text('2', 2100), 'third'), entry(text('3', 2300), 'fourth'), text('4', 2400)]
  expect(placePage(known, page)[0]!.place).toBeGreaterThan(2300 * PLACE_STEP)
})

test('texts that are squeezed into no room at all stand by their times', () => {
  const ids = Array.from({ length: 30 }, (_, n) => String(n + 10))
  const known = [text('9', 0, 1e9), { ...text('99', 0), place: 1e9 * PLACE_STEP + 1 }]
  expect(after(known, ['9', ...ids, '99'].join(' '))).toBe(['9', ...ids, '99'].join(' '))
})

test('a page of the archive comes around a missed call that was there before it', () => {
  const call: ChatMessage = { ...text('call', 2500, 2500), callEvent: 'missed' }
  expect(after([call, text('4', 4000, 4000)], '1 2 3 4')).toBe('1 2 call 3 4')
  expect(after([call], '2 3')).toBe('2 call 3') // written in the second in which he called
})

test('a missed call that a reloaded page knows before all texts stays below those that were written before it', () => {
  const { setOnline, addMessage, reset } = useSession.getState()
  onTestFinished(reset)
  setOnline('anna@a.test/1')
  addMessage({ ...text('call', 60 * SECOND, 60 * SECOND), callEvent: 'missed' })
  const { place } = createForwardPlaces('anna@a.test', 90 * SECOND)
  const placed = place('boris@a.test', [text('before', 30 * SECOND), text('after', 95 * SECOND)])
  const order = [...messagesWith('boris@a.test'), ...placed].toSorted(compareMessages)
  expect(order.map(({ id }) => id)).toEqual(['before', 'call', 'after'])
})
