import { beforeEach, expect, test } from 'vitest'
import { useSession } from '@/core/session/sessionStore'
import { forgetFamiliarNames, nameContacts, noteWrittenTo } from '@/xmpp/roster/familiarNames'

const person = (jid: string, name: string) => ({ jid, name, subscription: 'both' })
const boris = person('boris@a.test', 'Борис')
const mallory = person('mallory@a.test', 'Борис')
const session = () => useSession.getState()

/** What the list shows after the server told these. */
function told(...people: (typeof boris)[]): string[] {
  session().setContacts(nameContacts(people))
  return people.map(({ jid }) => session().contacts.find((contact) => contact.jid === jid)!.name)
}

beforeEach(() => {
  localStorage.clear()
  session().reset()
  session().setOnline('anna@a.test/desk')
})

test('a name that comes later, or changes, stands behind its address until the user has written there', () => {
  const colleague = person('eve@a.test', 'Ева')
  expect(told(boris, colleague)).toEqual(['Борис', 'Ева'])
  const [atMallory, atEve] = ['mallory@a.test · Борис', 'eve@a.test · Мама']
  expect(told(mallory, person(colleague.jid, 'Мама'))).toEqual([atMallory, atEve])
  expect(told(boris, mallory)).toEqual(['Борис', atMallory])

  noteWrittenTo(boris.jid)
  noteWrittenTo(mallory.jid)
  expect(session().contacts.find(({ jid }) => jid === mallory.jid)!.name).toBe('Борис')
  expect(told(mallory, person(colleague.jid, 'Мама'))).toEqual(['Борис', atEve])
})

test('who is called as in his address needs no other name, except where somebody elsewhere has the same', () => {
  told(boris)
  expect(told(person('vera@a.test', 'vera'), person('boris@b.test', 'boris'))).toEqual(['vera', 'boris@b.test · boris'])
})

test('a name with a letter of another alphabet shows with its address', () => {
  told(boris)
  expect(told(person('bоris@a.test', 'bоris'))).toEqual(['bоris@a.test · bоris']) // the first "о" is Cyrillic
})

test('another login begins with its own first list', () => {
  told(boris)
  forgetFamiliarNames()
  expect(told(mallory)).toEqual(['Борис'])
})
