import { afterEach, expect, test } from 'vitest'
import type { ChatMessage } from '@/core/session/chatMessage'
import { useSession } from '@/core/session/sessionStore'
import type { OutboxItem } from '@/xmpp/outbox/outboxItems'
import { ownMessageRecord, timeOfSent } from '@/xmpp/sending/ownMessages'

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

test('a text that had to wait stands after the own ones that left before it', () => {
  const { setOnline, addMessage } = useSession.getState()
  setOnline(`${anna}/1`)
  addMessage(own('from the archive', 50, 'delivered'))
  addMessage(own('written meanwhile', 60, 'sending'))
  expect(timeOfSent(own('waited', 10, 'sending'))).toBe(51)
  expect(timeOfSent(own('new', 70, 'sending'))).toBe(70)
})

test.each([
  ['Посмотри отчёт.pdf', 'text'],
  ['nice sticker', 'text'],
  ['https://example.test/cat.png', 'image'],
])('the own bubble of "%s" is what the other side sees: %s', (body, mediaKind) => {
  expect(ownMessageRecord(anna, { id: 'm', to: boris, body } as OutboxItem, 'sending').mediaKind).toBe(mediaKind)
})
