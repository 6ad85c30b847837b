import { beforeEach, expect, test } from 'vitest'
import { tellUnaskedGroups } from '@/chat/actions/tellUnaskedGroups'
import { useSession } from '@/core/session/sessionStore'
import { useTextOutbox } from '@/xmpp/outbox/outboxStore'

const [anna, boris, room] = ['anna@kavinta.test', 'boris@kavinta.test', 'banya@groups.kavinta.test']

beforeEach(() => {
  useSession.getState().setOnline(anna)
  useSession.getState().setContacts([{ jid: room, name: 'Баня', kind: 'group', mucJoined: true }])
})

test('whoever left a group before anybody came hears once that his text waits for his word', () => {
  const { setActive, setMucMembers } = useSession.getState()
  const notices = () => document.querySelectorAll('.toast:not(.out)').length
  const come = (...people: string[]) =>
    setMucMembers(
      room,
      people.map((jid) => ({ jid, affiliation: 'member' })),
    )
  tellUnaskedGroups()
  setActive(room)
  useTextOutbox.setState({ stuck: { [room]: 'reader' } })
  setActive(null)
  const seen = [notices()]
  come(anna, boris)
  seen.push(notices())
  come(anna, boris, 'clara@kavinta.test')
  seen.push(notices())
  setActive(room) // there he is asked
  seen.push(notices())
  setActive(null)
  seen.push(notices())
  expect(seen).toEqual([0, 1, 1, 0, 0])
})
