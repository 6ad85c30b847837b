import fc from 'fast-check'
import { expect, test } from 'vitest'
import { type Block, regroup } from '@/chat/messages/rowBlocks'
import type { ChatMessage } from '@/core/session/chatMessage'

const chat = Array.from({ length: 400 }, (_, n): ChatMessage => ({
  id: `m${n}`,
  from: 'boris@x',
  to: 'anna@x',
  body: '',
  ts: n,
  mine: false,
}))
const keyOf = (blocks: readonly Block[], message: ChatMessage) =>
  blocks.find(({ messages }) => messages.includes(message))?.key

test('whatever is drawn next, every message shows once and in order, and none changes its block', () => {
  const place = fc.nat(chat.length)
  const step = fc.record({ from: place, to: place, missing: fc.array(place) })
  fc.assert(
    fc.property(fc.array(step), (steps) => {
      let blocks: readonly Block[] = []
      for (const { from, to, missing } of steps) {
        const drawn = chat.slice(from, to).filter(({ ts }) => !missing.includes(ts))
        const next = regroup(blocks, drawn)
        expect(next.flatMap(({ messages }) => messages.map(({ ts }) => ts))).toEqual(drawn.map(({ ts }) => ts))
        expect(new Set(next.map(({ key }) => key)).size).toBe(next.length)
        expect(drawn.filter((one) => (keyOf(blocks, one) ?? keyOf(next, one)) !== keyOf(next, one))).toEqual([])
        expect(regroup(next, drawn)).toBe(next)
        blocks = next
      }
    }),
  )
})

test('rows that come one by one, at either end, fill blocks', () => {
  let blocks: readonly Block[] = []
  for (let n = 1; n <= 180; n++)
    blocks = regroup(regroup(blocks, chat.slice(200 - n, 199 + n)), chat.slice(200 - n, 200 + n))
  expect(blocks.length).toBeLessThanOrEqual(12)
})
