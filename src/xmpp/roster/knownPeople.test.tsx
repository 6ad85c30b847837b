import { beforeEach, expect, test } from 'vitest'
import { useChatPrefs } from '@/core/chatprefs/chatPrefs'
import type { ChatMessage } from '@/core/session/chatMessage'
import { useSession } from '@/core/session/sessionStore'
import { importHistory } from '@/xmpp/history/localHistory'
import { roomRecipients } from '@/xmpp/ports'
import { isKnownPerson } from '@/xmpp/roster/knownPeople'
import { plug } from '@/xmpp/testing/plug'

const [anna, boris, room] = ['anna@a.test', 'boris@a.test', 'room@groups.a.test']
const session = () => useSession.getState()
const text = (id: string, more: Partial<ChatMessage> = {}): ChatMessage => ({
  id,
  from: anna,
  to: boris,
  body: id,
  ts: 1,
  mine: true,
  ...more,
})

beforeEach(() => {
  useSession.setState(useSession.getInitialState(), true)
  useChatPrefs.setState({ byJid: {} })
  session().setOnline(`${anna}/1`)
})

test.each<[string, () => void, boolean]>([
  ['wrote to us', () => session().addMessage(text('1', { mine: false, from: boris, to: anna })), false],
  ['is a contact', () => session().setContacts([{ jid: boris, name: 'Б', subscription: 'none' }]), true],
  ['got a text', () => session().addMessage(text('1')), true],
  ['got a text long ago', () => session().addMessages(boris, [text('1')], 'archive'), true],
  ['got a text that a backup brought', () => importHistory({ [`${anna}|${boris}`]: [text('1')] }), true],
  ['was allowed in the group', () => plug(roomRecipients.load, (_, of) => (of === room ? [boris] : [])), true],
])('whoever %s: known %s', (_case, meet, known) => {
  meet()
  expect(isKnownPerson(boris, room)).toBe(known)
})

test.each([
  ['whose chat was here', true],
  ['whose chat never was', false],
])('a removed contact %s is a stranger again, until the next text to him', (_who, loaded) => {
  session().setContacts([{ jid: boris, name: 'Борис', subscription: 'both' }])
  if (loaded) session().addMessage(text('1'))
  session().removeChatLocal(boris)
  session().removeContacts([boris])
  session().addMessage(text('2', { mine: false, from: boris, to: anna, ts: Date.now() + 1000 }))
  session().addMessages(boris, [text('1', { fromArchive: true })], 'archive')
  expect(session().contacts[0]?.subscription).toBeUndefined()
  expect(isKnownPerson(boris)).toBe(false)
  session().addMessage(text('3'))
  expect(isKnownPerson(boris)).toBe(true)
})
