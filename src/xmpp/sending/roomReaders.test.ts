import { expect, test } from 'vitest'
import { useSession } from '@/core/session/sessionStore'
import { roomReaders } from '@/xmpp/sending/transmitText'

test('whoever was let into a cabin but is not there holds no text back', () => {
  const cabin = 'music-1@groups.kavinta.test'
  const [anna, boris, vera] = ['anna', 'boris', 'vera'].map((name) => `${name}@kavinta.test`) as [
    string,
    string,
    string,
  ]
  const session = useSession.getState()
  session.setOnline(`${anna}/phone`)
  session.setContacts([{ jid: cabin, name: 'Каюта', kind: 'group' }])
  session.setMucMembers(
    cabin,
    [anna, boris, vera].map((jid) => ({ jid, affiliation: 'member' })),
  )
  session.setMucOccupant(cabin, 'boris', true, `${boris}/phone`)
  expect(roomReaders(anna, cabin)).toEqual({ members: [boris], awayMembers: [vera] })
  session.setMucOccupant(cabin, 'boris', false)
  expect(roomReaders(anna, cabin)).toEqual({ members: [], awayMembers: [boris, vera] })
})
