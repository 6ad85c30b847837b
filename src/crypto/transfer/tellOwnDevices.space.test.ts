import { afterEach, expect, test } from 'vitest'
import { useSession } from '@/core/session/sessionStore'
import { useSettings } from '@/core/settings/settingsStore'
import { HISTORY_TRANSFER_NS } from '@/crypto/transfer/historyArchive'
import { tellOwnDevices } from '@/crypto/transfer/tellOwnDevices'
import { disconnectXmpp } from '@/xmpp/session/closeSession'
import { connectXmpp } from '@/xmpp/session/connect'
import { connectPeer, control, makePeople, type Peer, serviceUrl } from '@/xmpp/testing/people'

afterEach(() => disconnectXmpp())

const told = ({ received }: Peer) =>
  received.filter((stanza) => stanza.getChild('transfer', HISTORY_TRANSFER_NS)).length

test('own devices hear of a history whoever signed in first, and again after either side had no line', async () => {
  const [anna, boris] = await makePeople('anna', 'boris')
  useSettings.getState().patch({ xmppWsUrl: serviceUrl })
  const [first, friend] = [await connectPeer(anna!, 'first'), await connectPeer(boris!)]
  await connectXmpp({ user: anna!.name, password: anna!.password })
  const last = await connectPeer(anna!, 'last')
  await tellOwnDevices({ id: 'a', url: 'https://share.kavinta.test/a', spub: 'b', sha: 'c', bytes: '1' })
  for (const device of [first, last]) await expect.poll(() => told(device), { timeout: 10_000 }).toBeGreaterThan(0)

  const back = await connectPeer(anna!, 'first') // under the same address
  await expect.poll(() => told(back), { timeout: 10_000 }).toBeGreaterThan(0)
  const before = told(last)
  await control('cut', useSession.getState().jid!)
  await expect.poll(() => told(last), { timeout: 20_000 }).toBeGreaterThan(before)
  expect(told(friend)).toBe(0)
})
