import { afterEach, expect, test, vi } from 'vitest'
import type { ChatMessage } from '@/core/session/chatMessage'
import { rememberReader, withKnownReaders } from '@/core/session/readers'
import { useSession } from '@/core/session/sessionStore'
import { messagesWith } from '@/core/session/storedMessages'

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

test('whoever read a text before the group told its own name for it counts as well', () => {
  const [me, room] = ['anna@a.test', 'club@groups.a.test']
  const { setOnline, addMessage, addMessageReader } = useSession.getState()
  setOnline(`${me}/1`)
  const text: ChatMessage = { id: 'm1', from: me, to: room, body: 'Едем?', ts: 1, mine: true }
  addMessage(text)
  addMessageReader(room, 'm1', 'Борис')
  addMessageReader(room, 'r1', 'Вера')
  addMessage({ ...text, stanzaIds: [{ by: room, id: 'r1' }] })
  expect(messagesWith(room)).toMatchObject([{ readBy: ['Борис', 'Вера'] }])
})

test('whoever read a text has read those before it, but for those that he couldn’t', () => {
  const [me, room] = ['anna@a.test', 'new@groups.a.test']
  const { setOnline, addMessage, addMessageReader } = useSession.getState()
  setOnline(`${me}/1`)
  const write = (id: string, mucNick?: string) => {
    const from = mucNick ? `${room}/${mucNick}` : me
    addMessage({ id, from, to: room, body: id, ts: Number(id), mine: !mucNick, mucNick })
  }
  write('1')
  write('2')
  addMessageReader(room, '2', 'Борис') // he may have been let in only then
  write('3')
  write('4')
  write('5', 'Вера')
  write('6')
  addMessageReader(room, '6', 'Борис')
  addMessageReader(room, '6', 'Вера')
  write('7')
  write('8')
  addMessageReader(room, '8', 'Борис', true) // on a new phone, which can't open the one before
  const readBy = messagesWith(room).map((message) => message.readBy?.join())
  expect(readBy).toEqual([undefined, 'Борис', 'Борис', 'Борис', undefined, 'Борис,Вера', undefined, 'Борис'])
})

test('whoever reads on hasn’t read what is still leaving, or failed to', () => {
  const [me, room] = ['anna@a.test', 'slow@groups.a.test']
  const { setOnline, addMessage, addMessageReader } = useSession.getState()
  setOnline(`${me}/1`)
  const text = (id: string): ChatMessage => ({ id, from: me, to: room, body: id, ts: Number(id), mine: true })
  addMessage(text('1'))
  addMessageReader(room, '1', 'Борис')
  addMessage({ ...text('2'), receipt: 'failed' })
  addMessage({ ...text('3'), receipt: 'sending' }) // a film takes its time
  addMessage({ ...text('4'), from: `${room}/Вера`, mine: false, mucNick: 'Вера' })
  addMessageReader(room, '4', 'Борис')
  addMessage(text('3')) // it has arrived
  expect(messagesWith(room).map(({ readBy }) => readBy?.join())).toEqual(['Борис', undefined, undefined, 'Борис'])
})
