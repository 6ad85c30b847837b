import { expect, test } from 'vitest'
import { forgetAccountValues } from '@/core/account/perAccount'
import { NS } from '@/core/namespaces'
import { useSession } from '@/core/session/sessionStore'
import { xml } from '@/xmpp/client/createXmppClient'
import { setLocalJid } from '@/xmpp/client/sessionRuntime'
import { groupAuthorOf } from '@/xmpp/rooms/groupAuthor'
import { handleMucPresence } from '@/xmpp/rooms/roomPresence'

const room = 'music-1@groups.kavinta.test'
const [vera, boris] = ['vera@kavinta.test', 'boris@kavinta.test']

const occupant = (id: string) => xml('occupant-id', { xmlns: NS.OCCUPANT_ID, id })
const message = (nick: string, id: string) =>
  xml('message', { type: 'groupchat', from: `${room}/${nick}` }, occupant(id))

function shows(nick: string, jid: string, id: string, type?: string): void {
  const item = xml('item', { jid: `${jid}/phone`, affiliation: 'member' })
  handleMucPresence(
    xml('presence', { from: `${room}/${nick}`, type }, xml('x', { xmlns: NS.MUC_USER }, item), occupant(id)),
  )
}

test('what a cabin repeats is by whom it was, also when he has left and another one has his nick', () => {
  setLocalJid('anna@kavinta.test/desk')
  useSession.getState().setOnline('anna@kavinta.test/desk')
  useSession.getState().setContacts([{ jid: room, name: 'Каюта', kind: 'group' }])
  useSession.getState().setMucMembers(room, [{ jid: 'anna@kavinta.test', affiliation: 'owner' }])
  shows('Вера', vera, 'v')
  shows('Вера', vera, 'v', 'unavailable')
  shows('Вера', boris, 'b')
  for (const isReloaded of [false, true]) {
    if (isReloaded) forgetAccountValues()
    const authors = ['v', 'b', 'never met'].map((id) => groupAuthorOf(message('Вера', id)))
    expect(authors).toEqual([vera, boris, undefined])
  }
  // She may read on, though she came in only after the list of members was read.
  expect(useSession.getState().getMucMemberBareJids(room)).toContain(vera)
})
