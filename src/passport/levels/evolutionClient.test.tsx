import { flushSync } from 'react-dom'
import { createRoot } from 'react-dom/client'
import { afterEach, expect, test } from 'vitest'
import { useSession } from '@/core/session/sessionStore'
import { AvatarEvolutionClient } from '@/passport/levels/evolutionClient'
import { useAvatarEvolution } from '@/passport/levels/evolutionStore'
import { type Element, xml, type XmppClient } from '@/xmpp/client/createXmppClient'
import { setXmpp } from '@/xmpp/client/sessionRuntime'

afterEach(() => setXmpp(null))

const boris = 'boris@a.test'
const level = (jid: string, value: string) => xml('contact', { jid, level: value })
const reply = (contacts: Element[], from = 'a.test') =>
  xml(
    'iq',
    { type: 'result', from },
    xml('evolution', { xmlns: 'urn:tremzor:avatar-evolution:1', v: '1' }, ...contacts),
  )

/** The level that Boris has once the server has answered. */
async function levelAfter(answer: Element): Promise<number | undefined> {
  setXmpp({ iqCaller: { request: () => Promise.resolve(answer) } } as unknown as XmppClient)
  useSession.setState({
    jid: 'anna@a.test/phone',
    conn: 'online',
    contacts: [
      { jid: boris, name: 'Борис', subscription: 'both' },
      { jid: 'vera@a.test', name: 'Вера', subscription: 'to' },
    ],
  })
  await new AvatarEvolutionClient().contacts().catch(() => {})
  return useSession.getState().contacts.find(({ jid }) => jid === boris)!.profileLevel
}

test('an answer about levels counts whole, and only from the server', async () => {
  const sound = level(boris, '7')
  expect(await levelAfter(reply([sound]))).toBe(7)
  for (const wrong of [
    reply([sound, level('eva@a.test', '3')]), // nobody asked about her
    reply([sound, level(boris, '8')]),
    reply([sound, level('vera@a.test', '07')]),
    reply([sound, level('vera@a.test', '26')]),
    reply([sound], 'eva@a.test'),
  ])
    expect(await levelAfter(wrong)).toBeUndefined()
})

test.each([
  ['online', 'loading'],
  ['connecting', 'offline'],
] as const)('before anybody asked about the progress, an account that is %s has it %s', (conn, status) => {
  useSession.setState({ jid: 'anna@a.test/phone', conn })
  const Status = () => useAvatarEvolution().status
  const place = document.createElement('div')
  const root = createRoot(place)
  flushSync(() => root.render(<Status />))
  expect(place.textContent).toBe(status)
  root.unmount()
})
