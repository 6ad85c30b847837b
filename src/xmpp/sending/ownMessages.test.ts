import { afterEach, expect, test } from 'vitest'
import type { ChatMessage } from '@/core/session/chatMessage'
import { useSession } from '@/core/session/sessionStore'
import { messagesWith } from '@/core/session/storedMessages'
import type { OutboxItem } from '@/xmpp/outbox/outboxItems'
import { dateByLeaving, ownMessageRecord } from '@/xmpp/sending/ownMessages'

const anna = 'anna@kavinta.test'
const boris = 'boris@kavinta.test'
const own = (id: string, ts: number, receipt: ChatMessage['receipt']): ChatMessage => ({
  id,
  from: anna,
  to: boris,
  body: id,
  ts,
  mine: true,
  receipt,
})

afterEach(() => useSession.getState().reset())

test('texts that had to wait stand after one that the archive knows by a later time than theirs', () => {
  const { setOnline, addMessage } = useSession.getState()
  const now = Date.now()
  setOnline(`${anna}/1`)
  addMessage(own('second', now - 8000, 'sending'))
  addMessage(own('third', now - 7000, 'sending'))
  dateByLeaving('second', boris)
  addMessage({ ...own('first', now - 5000, 'delivered'), fromArchive: true }) // by its time, as before places
  expect(messagesWith(boris).map(({ id }) => id)).toEqual(['first', 'second', 'third'])
})

test('so they do on a slow clock', () => {
  const { setOnline, addMessage } = useSession.getState()
  setOnline(`${anna}/1`)
  addMessage(own('second', Date.now(), 'sending'))
  addMessage(own('first', Date.now() + 60_000, 'delivered'))
  dateByLeaving('second', boris)
  expect(messagesWith(boris).map(({ id }) => id)).toEqual(['first', 'second'])
})

test.each([
  ['Посмотри отчёт.pdf', 'text'],
  ['nice sticker', 'text'],
  ['https://example.test/cat.png', 'image'],
])('the own bubble of "%s" is what the other side sees: %s', (body, mediaKind) => {
  expect(ownMessageRecord(anna, { id: 'm', to: boris, body } as OutboxItem, 'sending').mediaKind).toBe(mediaKind)
})
