import { expect, test } from 'vitest'
import { geoRecipients } from '@/media/location/geoRecipients'

const own = 'anna@kavinta.test'
const contacts = [
  { jid: own, name: 'Я', subscription: 'both' },
  { jid: 'boris@kavinta.test', name: 'Борис', subscription: 'both' },
  { jid: 'clara@kavinta.test', name: 'Клара', kind: 'chat' as const, subscription: 'none' },
  { jid: 'stranger@kavinta.test', name: 'Чужой' },
  { jid: 'later@kavinta.test', name: 'Новый', subscription: 'both' },
  { jid: 'club@groups.kavinta.test', name: 'Клуб', kind: 'group' as const, subscription: 'both' },
]
const seenBy = [own, 'boris@kavinta.test', 'clara@kavinta.test', 'gone@kavinta.test']
const room = 'music-1@groups.kavinta.test'
const me = { nick: 'Аня', jid: own, isMe: true }
const dora = { nick: 'Дора', jid: 'dora@kavinta.test', isMe: false }
const boris = { nick: 'Боря', jid: 'boris@kavinta.test', isMe: false }
const unknown = { nick: 'Чужой', jid: 'eve@kavinta.test', isMe: false }
const hidden = { nick: 'Кто-то', isMe: false }

test.each([
  ['contacts of his choice only', [], null, 'boris clara'],
  ['all but the denied', ['Boris@kavinta.test'], null, 'clara'],
  ['the cabin as a whole', [], [me, dora, hidden], 'boris clara #music-1'],
  ['a cabin without the denied, and its members', ['clara@kavinta.test'], [me, dora, boris], 'boris dora #music-1'],
  ['no cabin with somebody unknown', ['clara@kavinta.test'], [me, dora, hidden], 'boris dora'],
  ['nobody who only came into the cabin', ['dora@kavinta.test'], [me, dora, unknown], 'boris clara'],
  ['no cabin with somebody denied', ['dora@kavinta.test'], [me, dora, boris], 'boris clara'],
])('%s', (_case, denied, members, expected) => {
  const cabin = members && { room, members }
  const names = geoRecipients({ own, contacts, seenBy, denied, cabin, cabinReaders: [dora.jid, boris.jid] }).map(
    ({ jid, type }) => (type === 'groupchat' ? '#' : '') + jid.split('@')[0],
  )
  expect(names.join(' ')).toBe(expected)
})
