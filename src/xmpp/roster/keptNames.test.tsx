import { beforeEach, expect, test } from 'vitest'
import { useSession } from '@/core/session/sessionStore'
import { forgetNames, keepNames, listKeptNames } from '@/xmpp/roster/keptNames'

const [olga, stranger] = ['olga@a.test', 'stranger@a.test']
const [club, news, cabin] = ['club@groups.a.test', 'news@groups.a.test', 'music-1@groups.a.test']
const session = () => useSession.getState()
const start = (account: string) => {
  session().reset()
  session().setConnecting(account)
}

beforeEach(() => localStorage.clear())

test('a start without a line lists the people and groups of the account by their names', () => {
  start('ivan@a.test')
  session().setContacts([
    { jid: olga, name: 'Ольга', subscription: 'both' },
    { jid: stranger, name: stranger },
    { jid: club, name: 'Клуб', kind: 'group', mucNick: 'ivan' },
    { jid: news, name: 'Новости', kind: 'channel' },
    { jid: cabin, name: 'Каюта', kind: 'group' },
  ])
  keepNames('people')
  keepNames('groups')

  start('petr@a.test')
  listKeptNames()
  expect(session().contacts).toEqual([])

  start('ivan@a.test')
  session().setContacts([
    { jid: olga, name: 'Оля', subscription: 'to' }, // known better by now
    { jid: news, name: 'news', kind: 'group' }, // a text waits for it
  ])
  listKeptNames()
  expect(session().contacts.map(({ jid, name, kind, subscription }) => [jid, name, kind, subscription])).toEqual([
    [club, 'Клуб', 'group', undefined],
    [news, 'Новости', 'channel', undefined],
    [olga, 'Оля', undefined, 'to'],
  ])

  forgetNames() // he signs out
  expect(JSON.stringify(localStorage)).not.toContain('Ольга')
})
