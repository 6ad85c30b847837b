import { afterEach, expect, test, vi } from 'vitest'
import { rememberReader, withKnownReaders } from '@/core/session/readers'

afterEach(() => void vi.useRealTimers())

test('read marks take half a megabyte at most, and the newest stay', () => {
  vi.useFakeTimers()
  const room = 'club@groups.a.test'
  const id = (n: number) => `${n}-${'x'.repeat(500)}`
  for (let n = 0; n < 3000; n++) rememberReader(room, [id(n)], 'Мэл')
  vi.runAllTimers()
  expect(localStorage.getItem('tremzorchat-readby')!.length).toBeLessThan(510_000)
  const readersOf = (n: number) =>
    withKnownReaders(room, { id: id(n), from: room, to: room, body: '', ts: 1, mine: true }).readBy
  expect([readersOf(0), readersOf(2999)]).toEqual([undefined, ['Мэл']])
})
