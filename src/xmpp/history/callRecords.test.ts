import { expect, test } from 'vitest'
import { emptyDatabases } from '@/core/testing/emptyDatabases'
import type { ChatMessage } from '@/core/session/chatMessage'
import { keepCalls, readCalls } from '@/xmpp/history/callRecords'

test('nobody pushes the missed calls of others out, however often he calls', async () => {
  emptyDatabases()
  const me = 'ivan@a.test'
  const callsOf = (from: string, count: number, ts: number) =>
    Array.from({ length: count }, (_, n): ChatMessage => ({
      id: `${from} ${n}`,
      from,
      to: me,
      body: '',
      ts: ts + n,
      mine: false,
      callEvent: 'missed',
    }))
  const [olga, pest] = [callsOf('olga@a.test', 2, 1), callsOf('pest@a.test', 300, 10)]
  keepCalls(me, {}, { olga, pest })
  const kept = await readCalls(me)
  expect(Object.values(kept).map((calls) => [calls.length, calls.at(-1)?.id])).toEqual([
    [2, olga[1]!.id],
    [198, pest[299]!.id],
  ])
})
