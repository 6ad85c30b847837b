import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { NS } from '@/core/namespaces'
import { wait } from '@/core/wait'
import { arrivedAt } from '@/xmpp/session/arrivalTimes'
import { CONTROL_NS } from '@/core/protocol/controlPayload'
import { useSession } from '@/core/session/sessionStore'
import { useSettings } from '@/core/settings/settingsStore'
import { type Element, xml } from '@/xmpp/client/createXmppClient'
import { getLocalJid } from '@/xmpp/client/sessionRuntime'
import { callIqs, callIqTakers, control as sealedControl, encryption, eventTakers, messageTakers } from '@/xmpp/ports'
import { handleChatMessage } from '@/xmpp/receiving/handleMessage'
import { disconnectXmpp } from '@/xmpp/session/closeSession'
import { connectXmpp } from '@/xmpp/session/connect'
import { connectPeer, makePeople, type Peer, serviceUrl } from '@/xmpp/testing/people'
import { plug } from '@/xmpp/testing/plug'

vi.mock('@/xmpp/receiving/handleMessage', { spy: true })

let boris: Peer
let chatMessages: Element[]

beforeEach(async () => {
  useSettings.getState().patch({ xmppWsUrl: serviceUrl })
  const [anna, other] = await makePeople('anna', 'boris')
  boris = await connectPeer(other!)
  chatMessages = []
  vi.mocked(handleChatMessage).mockImplementation((message) => Promise.resolve(void chatMessages.push(message)))
  await connectXmpp({ user: anna!.name, password: anna!.password })
})
afterEach(disconnectXmpp)

const write = (id: string, ...children: Element[]) =>
  boris.client.send(xml('message', { to: getLocalJid()!, type: 'chat', id }, ...children))
const arrived = (id: string) => vi.waitFor(() => expect(chatMessages.map(({ attrs }) => attrs.id)).toContain(id))

test('a handler that fails costs one message, not the session', async () => {
  onTestFinished(
    eventTakers.join(({ attrs }) => {
      if (attrs.id === 'bad') throw new Error('broken feature')
      return false
    }),
  )
  await write('bad', xml('body', {}, 'раз'))
  await write('good', xml('body', {}, 'два'))
  await arrived('good')
  expect(chatMessages).toHaveLength(1)
})

test('an id that would fill the storage is taken off, wherever it stands', async () => {
  const long = 'x'.repeat(513)
  await write(
    long,
    xml('body', {}, 'раз'),
    xml('displayed', { xmlns: NS.CHAT_MARKERS, id: long }),
    xml('a', { id: 'b' }),
  )
  await vi.waitFor(() => expect(chatMessages).toHaveLength(1))
  expect(chatMessages[0]!.toString()).not.toContain(long)
  expect(chatMessages[0]!.getChild('a')!.attrs.id).toBe('b')
})

test('answers a ping once', async () => {
  const ping = xml('iq', { type: 'get', id: 'p1', to: getLocalJid()! }, xml('ping', { xmlns: NS.PING }))
  await boris.client.send(ping)
  await write('after', xml('body', {}, 'потом'))
  await arrived('after')
  await boris.client.iqCaller.get(xml('ping', { xmlns: NS.PING }), getLocalJid()!)
  expect(boris.received.filter(({ attrs }) => attrs.id === 'p1').map(({ attrs }) => attrs.type)).toEqual(['result'])
})

test('takes no roster change from a contact', async () => {
  const item = xml('item', { jid: 'eve@kavinta.test', subscription: 'both' })
  const push = boris.client.iqCaller.set(xml('query', { xmlns: 'jabber:iq:roster' }, item), getLocalJid()!)
  await expect(push).rejects.toMatchObject({ condition: 'service-unavailable' })
  expect(useSession.getState().contacts.map(({ jid }) => jid)).not.toContain('eve@kavinta.test')
})

const call = () => boris.client.iqCaller.set(xml('call', { xmlns: 'urn:tremzor:call:encrypted:1' }), getLocalJid()!)
test.each([
  [
    'an open one',
    () => boris.client.iqCaller.set(xml('jingle', { xmlns: NS.JINGLE }), getLocalJid()!),
    'not-authorized',
  ],
  ['a sealed one that does not open', call, 'not-authorized'],
  [
    'a sealed one that nobody takes',
    () => {
      plug(callIqs.open, (iq) => Promise.resolve(iq))
      return call()
    },
    'item-not-found',
  ],
])('refuses a call: %s', async (_case, ring, condition) => {
  await expect(ring()).rejects.toMatchObject({ condition })
})

test('a sealed call goes to the first who takes it, with its reply', async () => {
  const asked: string[] = []
  plug(callIqs.open, (iq) => Promise.resolve(iq))
  for (const [feature, takes] of Object.entries({ robot: false, cabin: true, call: true }))
    onTestFinished(callIqTakers.join(({ attrs }) => attrs.type === 'set' && asked.push(feature) > 0 && takes))
  plug(callIqs.replyFor, () => Promise.resolve(xml('call', { xmlns: 'urn:tremzor:call:encrypted:1', ok: '1' })))
  expect((await call())?.attrs.ok).toBe('1')
  expect(asked).toEqual(['robot', 'cabin'])
})

test('opens sealed controls for the features; only reactions go on to the chat', async () => {
  const opened: Record<string, Element> = {
    song: xml('message', { id: 'song' }, xml('music', { xmlns: NS.MUSIC })),
    heart: xml('message', { id: 'heart' }, xml('reactions', { xmlns: NS.REACTIONS, id: 'm1' })),
    noise: xml('message', { id: 'noise' }, xml('strange')),
  }
  const songs: string[] = []
  const openedAt: Record<string, number> = {}
  plug(sealedControl.open, async ({ attrs }) => {
    await wait(5)
    openedAt[attrs.id!] = performance.now()
    return opened[attrs.id!]!
  })
  const takeSong = (message: Element) => {
    if (!message.getChild('music')) return false
    expect(openedAt.song! - arrivedAt(message)).toBeGreaterThan(3)
    return songs.push(message.attrs.id!) > 0
  }
  onTestFinished(messageTakers.join(takeSong))
  for (const id of Object.keys(opened)) await write(id, xml('control', { xmlns: CONTROL_NS, kind: 'music' }))
  await write('text', xml('body', {}, 'Привет'))
  await arrived('text')
  await arrived('heart')
  expect(songs).toEqual(['song'])
  expect(chatMessages).toHaveLength(2)
})

test('who is called before the keys are open hears it all the same, in its order', async () => {
  let open = false
  const steps: string[] = []
  plug(encryption.isReady, () => open)
  plug(sealedControl.open, async (message) => {
    if (message.attrs.id === 'propose') await new Promise((resolve) => setTimeout(resolve, 50)) // the longer one
    return xml('message', { id: message.attrs.id })
  })
  onTestFinished(messageTakers.join(({ attrs, children }) => !children.length && steps.push(attrs.id!) > 0))
  for (const id of ['propose', 'retract']) await write(id, xml('control', { xmlns: CONTROL_NS, kind: 'call' }))
  await write('text', xml('body', {}, 'Привет'))
  await arrived('text')
  expect(steps).toEqual([])
  open = true
  await vi.waitFor(() => expect(steps).toEqual(['propose', 'retract']))
})

test.each([
  ['a control of the kind "link"', 'x', xml('control', { xmlns: CONTROL_NS, kind: 'link' })],
  ['a bare link packet', 'x', xml('link', { xmlns: NS.LINK })],
  ['an id of that form', 'signal-link-0f8fad5b-d9cb-469f-a165-70867728950e', xml('body', {}, 'текст')],
])('drops stray pairing traffic: %s', async (_case, id, child) => {
  await write(id, child)
  await write('after', xml('body', {}, 'потом'))
  await arrived('after')
  expect(chatMessages).toHaveLength(1)
})
