import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { forgetAccountValues } from '@/core/account/perAccount'
import { findContact } from '@/core/session/contactList'
import { useSession } from '@/core/session/sessionStore'
import { useSettings } from '@/core/settings/settingsStore'
import { xml } from '@/xmpp/client/createXmppClient'
import { addContact, removeFromRoster } from '@/xmpp/roster/contactChanges'
import { keepNames } from '@/xmpp/roster/keptNames'
import { ensureContact, fetchRoster } from '@/xmpp/roster/roster'
import { acceptSubRequest, declineSubRequest } from '@/xmpp/roster/subscriptions'
import { disconnectXmpp } from '@/xmpp/session/closeSession'
import { connectXmpp } from '@/xmpp/session/connect'
import { connectPeer, makePeople, type Person, serviceUrl } from '@/xmpp/testing/people'

const session = () => useSession.getState()
const contact = (jid: string) => findContact(session().contacts, jid)

let anna: Person

beforeEach(async () => {
  useSettings.getState().patch({ xmppWsUrl: serviceUrl })
  anna = (await makePeople('anna'))[0]!
  await connectXmpp({ user: anna.name, password: anna.password })
})
afterEach(disconnectXmpp)

test('two people let each other in, and each sees the other', async () => {
  const [stranger] = await makePeople('stranger')
  const peer = await connectPeer(stranger!)
  ensureContact(stranger!.jid) // wrote to us once, which lets nobody in
  await peer.client.send(xml('presence', { to: anna.jid, type: 'subscribe' }))
  await vi.waitFor(() => expect(session().subRequests).toEqual([stranger!.jid]))
  expect(contact(stranger!.jid)?.subscription).toBeUndefined()

  await acceptSubRequest(stranger!.jid)
  expect(session().subRequests).toEqual([])
  const asked = await peer.receives(({ attrs }) => attrs.type === 'subscribe')
  await peer.client.send(xml('presence', { to: asked.attrs.from!, type: 'subscribed' }))
  await vi.waitFor(() => expect(contact(stranger!.jid)).toMatchObject({ subscription: 'both', status: 'online' }))
})

test('someone we added is let in unasked; a declined one is told so', async () => {
  const boris = (await makePeople('boris'))[0]!
  const eve = (await makePeople('eve'))[0]!
  await addContact(boris.jid, 'Бо\u0007рис')
  await vi.waitFor(() => expect(contact(boris.jid)).toMatchObject({ name: 'Борис', subscription: 'none' }))
  const boriss = await connectPeer(boris)
  await boriss.client.send(xml('presence', { to: anna.jid, type: 'subscribe' }))
  await boriss.receives(({ attrs }) => attrs.type === 'subscribed')

  const eves = await connectPeer(eve)
  await eves.client.send(xml('presence', { to: anna.jid, type: 'subscribe' }))
  await vi.waitFor(() => expect(session().subRequests).toEqual([eve.jid]))
  await declineSubRequest(eve.jid)
  await eves.receives(({ attrs }) => attrs.type === 'unsubscribed')
})

test('the groups of the last run stand in the list as soon as the first friend does', async () => {
  const [boris] = await makePeople('boris')
  await addContact(boris!.jid, 'Борис')
  session().setContacts([{ jid: 'dacha@groups.kavinta.test', name: 'Дача', kind: 'group' }])
  keepNames('groups')
  await disconnectXmpp()
  session().reset()
  forgetAccountValues() // a new start
  const lists: string[][] = []
  const stop = useSession.subscribe(({ contacts }) => void lists.push(contacts.map(({ name }) => name)))
  await connectXmpp({ user: anna.name, password: anna.password })
  await vi.waitFor(() => expect(contact(boris!.jid)).toBeDefined())
  stop()
  expect(lists.find((names) => names.includes('Борис'))).toContain('Дача')
})

test('who is added again after his chat was deleted keeps his name', async () => {
  const [boris] = await makePeople('boris')
  await addContact(boris!.jid, 'Боря снизу')
  await vi.waitFor(() => expect(contact(boris!.jid)?.subscription).toBe('none'))
  session().removeChatLocal(boris!.jid)
  await addContact(boris!.jid)
  await fetchRoster()
  expect(contact(boris!.jid)).toMatchObject({ name: 'Боря снизу', subscription: 'none' })
})

test('a removed contact leaves the list; removing an unknown one is no error', async () => {
  const [boris] = await makePeople('boris')
  await addContact(boris!.jid)
  await vi.waitFor(() => expect(contact(boris!.jid)?.subscription).toBe('none'))
  await removeFromRoster(boris!.jid)
  await vi.waitFor(() => expect(contact(boris!.jid)).toBeUndefined())
  await removeFromRoster(boris!.jid)
})
