import { expect, test } from 'vitest'
import { contactOf } from '@/core/session/contactOf'
import { useSession } from '@/core/session/sessionStore'
import { xml } from '@/xmpp/client/createXmppClient'
import { handleMucPresence } from '@/xmpp/rooms/roomPresence'

test('whoever goes back to the automatic colour gets it for everybody at once', () => {
  const room = 'семья@groups.kavinta.test'
  useSession.setState({ contacts: [{ jid: room, name: 'Семья', kind: 'group' }] })
  const says = (...color: ReturnType<typeof xml>[]) =>
    handleMucPresence(
      xml('presence', { from: `${room}/Борис` }, xml('x', { xmlns: 'http://jabber.org/protocol/muc#user' }), ...color),
    )
  says(xml('color', { xmlns: 'urn:tremzor:nick-color', value: '#3fce75' }))
  expect(contactOf(room)?.mucOccupantColors).toEqual({ Борис: '#3fce75' })
  says()
  expect(contactOf(room)?.mucOccupantColors).toEqual({})
})
