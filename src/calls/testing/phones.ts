import { vi } from 'vitest'
import { FakePeerMedia } from '@/calls/testing/fakePeerMedia'
import { DEFAULT_XMPP_DOMAIN } from '@/core/deployment'
import { CONTROL_NS } from '@/core/protocol/controlPayload'
import { openTestDevice } from '@/crypto/testing/device'
import { NS_STANZAS, xml } from '@/xmpp/client/createXmppClient'
import { makePeople, type Person } from '@/xmpp/testing/people'

/** A person's program on the test's server, that can call and be called. What it hears is made up. */
async function openPhone(person: Person) {
  vi.doMock('@/calls/peer/peerMediaSession', () => ({ PeerMediaSession: FakePeerMedia }))
  const device = await openTestDevice(person)
  const { setDomain } = await import('@/xmpp/client/sessionRuntime')
  const { engine } = await import('@/calls/engine')
  const { acceptPushedCall } = await import('@/calls/lifecycle/pushedCalls')
  const { sealCallIq } = await import('@/calls/sealing/sealCallIq')
  const { buildDiscoInfo } = await import('@/xmpp/session/discoIdentity')
  setDomain(DEFAULT_XMPP_DOMAIN)
  const { client, openControl } = device
  const { callController: calls } = engine

  client.iqCallee.get('http://jabber.org/protocol/disco#info', 'query', () => buildDiscoInfo())
  client.iqCallee.set('urn:tremzor:call:encrypted:1', 'call', async ({ stanza }) => {
    const opened = await engine.openCallIq(stanza)
    return engine.takeCallIq(opened) || xml('error', { type: 'cancel' }, xml('item-not-found', { xmlns: NS_STANZAS }))
  })
  let opening = Promise.resolve()
  client.on('stanza', (stanza) => {
    if (!stanza.is('message') || !stanza.getChild('control', CONTROL_NS)) return
    opening = opening.then(async () => {
      const opened = await openControl(stanza).catch(() => null) // the test is over
      if (opened) engine.takeCallMessage(opened)
    })
  })
  const states: string[] = []
  calls.on((event) => {
    if (event.type !== 'state') return
    const { state, error } = event.session
    const text = error ? `${state}: ${error}` : state
    if (states.at(-1) !== text) states.push(text)
  })
  await device.start()
  return {
    ...device,
    calls,
    /** Each state of its calls, once. */
    states,
    sealCallIq,
    acceptPushedCall,
    /** The notes about calls in its chats. */
    notes: () =>
      Object.values(device.useSession.getState().messages)
        .flat()
        .map(({ callEvent }) => callEvent),
    rings: () => vi.waitUntil(() => calls.current?.state === 'ringing', 10_000),
    talks: () => vi.waitUntil(() => calls.current?.state === 'active', 10_000),
    isFree: () => vi.waitUntil(() => !calls.current, 10_000),
  }
}

export type Phone = Awaited<ReturnType<typeof openPhone>>

/** People who see each other's presence. */
export async function openPhones(...names: string[]): Promise<Phone[]> {
  const people = await makePeople(...names)
  const phones: Phone[] = []
  for (const person of people) phones.push(await openPhone(person))
  for (const { useSession } of phones)
    useSession.getState().setContacts(
      phones.map(({ jid }, at) => ({
        jid: people[at]!.jid,
        name: people[at]!.name,
        subscription: 'both',
        resources: [jid],
      })),
    )
  return phones
}
