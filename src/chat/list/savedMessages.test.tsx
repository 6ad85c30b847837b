import { beforeEach, expect, it } from 'vitest'
import { ensureSavedMessagesContact } from '@/chat/list/savedMessages'
import { useSession } from '@/core/session/sessionStore'

beforeEach(() => useSession.getState().reset())

it.each([
  [undefined, 'Избранное'],
  ['anna', 'Избранное'],
  ['Мои мысли', 'Мои мысли'],
])('the chat with oneself that was named %j is called %j', (name, shown) => {
  useSession.setState({ jid: 'anna@x.y/phone' })
  if (name) useSession.getState().setContacts([{ jid: 'anna@x.y', name }])
  ensureSavedMessagesContact('Anna@x.y/phone')
  expect(useSession.getState().contacts.map((contact) => [contact.jid, contact.name])).toEqual([['anna@x.y', shown]])
})
