import { expect, test } from 'vitest'
import { noteHiding, readHiding } from '@/media/location/hidingNote'
import { xml } from '@/xmpp/client/createXmppClient'
import { connectPeer, makePeople } from '@/xmpp/testing/people'

test('a device reads when another one hid the user last; no contact does', async () => {
  const [anna, boris] = await makePeople('anna', 'boris')
  const [desk, phone] = [await connectPeer(anna!, 'desk'), await connectPeer(anna!, 'phone')]
  expect(await readHiding(phone.client)).toBe(0)
  for (const at of [5000, 7000, 6000]) await noteHiding(desk.client, at)
  expect(await readHiding(phone.client)).toBe(7000)
  await noteHiding(desk.client, Date.now() + 3_600_000) // its clock is fast
  expect(await readHiding(phone.client)).toBe(0)
  const friend = await connectPeer(boris!)
  const items = xml(
    'pubsub',
    { xmlns: 'http://jabber.org/protocol/pubsub' },
    xml('items', { node: 'urn:tremzor:geo:hidden:0' }),
  )
  await expect(friend.client.iqCaller.get(items, anna!.jid)).rejects.toMatchObject({ condition: 'forbidden' })
})
