import { beforeEach, expect, test } from 'vitest'
import { findChatMessage, type ChatMessage } from '@/core/session/chatMessage'
import { useSession } from '@/core/session/sessionStore'

const me = 'ivan@a.test'
const olga = 'olga@a.test'
const message = (fields: Partial<ChatMessage>): ChatMessage => ({
  id: 'm1',
  from: olga,
  to: me,
  body: 'Привет',
  ts: 1000,
  mine: false,
  ...fields,
})
const session = () => useSession.getState()
const find = (id: string) => findChatMessage(session().messages, me, olga, id)

beforeEach(() => {
  session().reset()
  session().setOnline(`${me}/pc`)
})

test('a message that arrives twice is one message', () => {
  expect([session().addMessage(message({})), session().addMessage(message({}))]).toEqual([true, false])
  expect(session().contacts).toMatchObject([{ jid: olga, name: 'olga', lastPreview: 'Привет', lastTs: 1000 }])
})

test('a displayed marker raises what was sent before, and nothing is ever lowered', () => {
  const own = { from: me, to: olga, mine: true }
  session().addMessage(message({ ...own, id: 'a', ts: 1, receipt: 'delivered' }))
  session().addMessage(message({ ...own, id: 'b', ts: 2, receipt: 'sending' }))
  session().addMessage(message({ ...own, id: 'c', ts: 3 }))
  session().updateReceipt('c', 'displayed')
  session().updateReceipt('c', 'delivered')
  expect(['a', 'b', 'c'].map((id) => find(id)?.receipt)).toEqual(['displayed', 'sending', 'displayed'])
})
