import fc from 'fast-check'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { log } from '@/core/log/logger'
import { NS } from '@/core/namespaces'
import type { ChatMessage } from '@/core/session/chatMessage'
import { messagesWith } from '@/core/session/storedMessages'
import { useSession } from '@/core/session/sessionStore'
import { tries } from '@/core/testing/tries'
import { connectPorts } from '@/shell/wiring'
import { type Element, xml, type XmppClient } from '@/xmpp/client/createXmppClient'
import { setIntentionalStop, setLastLogin, setLocalJid, setXmpp } from '@/xmpp/client/sessionRuntime'
import { type LiveSession, nextSessionGeneration } from '@/xmpp/session/liveSession'
import { routeStanza } from '@/xmpp/session/stanzaRouter'

const anna = 'anna@kavinta.test'
const boris = 'boris@kavinta.test'
const eve = 'eve@kavinta.test'
const room = 'club@groups.kavinta.test'

const client = {
  streamManagement: { enabled: false },
  send: () => Promise.resolve(),
  iqCaller: { request: () => Promise.reject(new Error('nobody answers')) },
} as unknown as XmppClient

let session: LiveSession
beforeAll(() => {
  connectPorts()
  setLastLogin({ user: 'anna', password: 'x', domain: 'kavinta.test', url: '' })
  setIntentionalStop(false)
  setXmpp(client)
  setLocalJid(`${anna}/1`)
  session = {
    generation: nextSessionGeneration(),
    client,
    attempt: { service: '', managed: false } as LiveSession['attempt'],
    startupBuffer: { defer: () => false, finish: () => Promise.resolve({ overflowed: false }) },
    streamOpened: true,
    refused: false,
    online: true,
    encryptionReady: true,
  }
})
afterAll(() => {
  setIntentionalStop(true)
  setLastLogin(null)
  setXmpp(null)
  setLocalJid(null)
  useSession.getState().reset()
})

const own: ChatMessage = { id: 'm1', from: anna, to: boris, body: 'моё', ts: 1, mine: true, receipt: 'sent' }
const theirs: ChatMessage = { id: 'm2', from: boris, to: anna, body: 'его', ts: 2, mine: false, encrypted: true }

function startAfresh(): void {
  const state = useSession.getState()
  state.reset()
  state.setOnline(`${anna}/1`)
  state.setContacts([
    { jid: boris, name: 'Борис', subscription: 'both' },
    { jid: room, name: 'Клуб', kind: 'group', mucNick: 'anna' },
  ])
  state.addMessage(own)
  state.addMessage(theirs)
}

const namespaces = [
  ...Object.values(NS),
  'jabber:client',
  'http://jabber.org/protocol/pubsub#event',
  'urn:tremzor:control:encrypted:1',
  'urn:tremzor:history-transfer:0',
  'urn:tremzor:push:0',
  'urn:xmpp:carbons:2',
]
const names =
  'body subject delay origin-id stanza-id reply reactions reaction received displayed markable request retract moderated apply-to replace encrypted header key iv payload control x item status destroy error not-acceptable event items list device bundle message forwarded result sent private composing active oob url media transfer registered call propose music geo-pos link paired-link metadata data info vCard PHOTO query'.split(
    ' ',
  )
const attributes =
  'id from to type by stamp node jid nick rid sid prekey queryid affiliation role code kind xmlns'.split(' ')
const awkward = ['', '__proto__', 'constructor', '/', '@', 'a@b/c/d', '\u0000', '😀'.repeat(50), 'x'.repeat(100_000)]
const known = [
  anna,
  `${anna}/1`,
  boris,
  eve,
  room,
  `${room}/anna`,
  'm1',
  'm2',
  '1',
  'chat',
  'groupchat',
  'error',
  NS.MDS_DISPLAYED,
]
const value = fc.oneof(fc.constantFrom(...known), fc.constantFrom(...awkward), fc.string())

const tree = fc.letrec<{ element: Element }>((tie) => ({
  element: fc
    .record({
      name: fc.constantFrom(...names),
      xmlns: fc.option(fc.constantFrom(...namespaces), { nil: undefined }),
      attrs: fc.dictionary(fc.constantFrom(...attributes), value, { maxKeys: 4 }),
      children: fc.array(fc.oneof({ depthSize: 'small' }, value, tie('element')), { maxLength: 4 }),
    })
    .map(({ name, xmlns, attrs, children }) => xml(name, { ...attrs, ...(xmlns && { xmlns }) }, ...children)),
})).element

const PUBSUB_EVENT = 'http://jabber.org/protocol/pubsub#event'
const event = (node: string, payload: Element) =>
  xml('event', { xmlns: PUBSUB_EVENT }, xml('items', { node }, xml('item', { id: boris }, payload)))
const inner = () => xml('message', { type: 'chat', from: `${boris}/x`, to: anna, id: 'm9' }, xml('body', {}, 'привет'))
const forwarded = () => xml('forwarded', { xmlns: NS.FORWARD }, xml('delay', { xmlns: NS.DELAY, stamp: 'x' }), inner())
const encrypted = () =>
  xml(
    'encrypted',
    { xmlns: NS.OMEMO },
    xml('header', { sid: '5' }, xml('key', { rid: '7' }, 'AAAA'), xml('iv', {}, 'AAAAAAAAAAAAAAAA')),
    xml('payload', {}, 'AAAA'),
  )

/** What honest programs send. */
const honest: (() => Element[])[] = [
  () => [xml('body', {}, 'https://a.test/x%zz.png'), xml('x', { xmlns: NS.OOB }, xml('url', {}, 'file://host/x'))],
  () => [xml('received', { xmlns: NS.RECEIPTS, id: 'm1' })],
  () => [xml('displayed', { xmlns: NS.CHAT_MARKERS, id: 'm1' })],
  () => [xml('retract', { xmlns: NS.RETRACT, id: 'm2' }, xml('moderated', { xmlns: NS.MODERATE }))],
  () => [xml('replace', { xmlns: NS.CORRECT, id: 'm2' }), xml('body', {}, 'иначе')],
  () => [xml('reactions', { xmlns: NS.REACTIONS, id: 'm2' }, xml('reaction', {}, '👍'))],
  () => [xml('sent', { xmlns: NS.CARBONS }, forwarded())],
  () => [xml('received', { xmlns: NS.CARBONS }, forwarded())],
  () => [xml('result', { xmlns: NS.MAM, queryid: 'q', id: '1' }, forwarded())],
  () => [event(`${NS.OMEMO}.devicelist`, xml('list', { xmlns: NS.OMEMO }, xml('device', { id: '5' })))],
  () => [
    event(NS.MDS_DISPLAYED, xml('displayed', { xmlns: NS.MDS_DISPLAYED }, xml('stanza-id', { id: 'm2', by: anna }))),
  ],
  () => [
    event('urn:xmpp:avatar:metadata', xml('metadata', {}, xml('info', { id: 'x', bytes: '1', type: 'image/png' }))),
  ],
  () => [encrypted()],
  () => [encrypted(), xml('control', { xmlns: 'urn:tremzor:control:encrypted:1', kind: 'reactions' })],
  () => [xml('subject', {}, 'Тема')],
  () => [xml('error', {}, xml('not-acceptable'))],
  () => [xml('composing', { xmlns: NS.CHATSTATES }), xml('body', {}, 'x'), xml('reply', { xmlns: NS.REPLY, id: 'm1' })],
  () => [
    xml(
      'x',
      { xmlns: NS.MUC_USER },
      xml('item', { jid: `${boris}/x`, affiliation: 'owner' }),
      xml('status', { code: '110' }),
    ),
  ],
  () => [xml('x', { xmlns: NS.MUC_USER }, xml('destroy'), xml('status', { code: '301' }))],
]

/** One change somewhere in a tree: an attribute, a text or a child. */
const damage = fc.record({
  at: fc.nat(),
  how: fc.nat(3),
  attribute: fc.constantFrom(...attributes),
  value,
  extra: tree,
})

function damaged(
  stanza: Element,
  changes: readonly (typeof damage extends fc.Arbitrary<infer T> ? T : never)[],
): Element {
  for (const { at, how, attribute, value: text, extra } of changes) {
    const elements: Element[] = []
    const walk = (element: Element) => {
      elements.push(element)
      element.getChildElements().forEach(walk)
    }
    stanza.getChildElements().forEach(walk)
    const target = elements[at % Math.max(1, elements.length)]
    if (!target) break
    if (how === 0) target.attrs[attribute] = text
    else if (how === 1) target.children = [text]
    else if (how === 2) target.append(extra)
    else target.children.pop()
  }
  return stanza
}

const stanzaFrom = (sender: fc.Arbitrary<string | undefined>) =>
  fc
    .record({
      name: fc.constantFrom('message', 'message', 'message', 'presence', 'iq'),
      from: sender,
      type: fc.option(
        fc.constantFrom(
          'chat',
          'normal',
          'groupchat',
          'headline',
          'error',
          'result',
          'set',
          'unavailable',
          'subscribe',
          'odd',
        ),
      ),
      id: value,
      to: fc.constantFrom(anna, `${anna}/1`, eve),
      children: fc.oneof(
        fc.array(tree, { maxLength: 4 }),
        fc.constantFrom(...honest).map((make) => make()),
      ),
      changes: fc.array(damage, { maxLength: 3 }),
    })
    .map(({ name, from, type, id, to, children, changes }) =>
      damaged(xml(name, { to, id, ...(from !== undefined && { from }), ...(type && { type }) }, ...children), changes),
    )

const settle = () => new Promise((resolve) => setTimeout(resolve))

/** Lines that a handler leaves behind which threw. */
const crashes = () =>
  vi
    .mocked(log.error)
    .mock.calls.filter(([, text]) => text === 'stanza routing failed' || text === 'handleChatMessage crashed')

test('no stanza breaks its handler, and the next good one arrives', async () => {
  vi.spyOn(log, 'error')
  const sender = fc.option(
    fc.constantFrom(anna, `${anna}/2`, boris, `${boris}/x`, eve, room, `${room}/boris`, '', '@', 'a/b'),
    { nil: undefined },
  )
  let good = 0
  await fc.assert(
    fc.asyncProperty(fc.array(stanzaFrom(sender), { minLength: 1, maxLength: 10 }), async (stanzas) => {
      startAfresh()
      vi.mocked(log.error).mockClear()
      for (const stanza of stanzas) routeStanza(session, stanza)
      const id = `good${++good}`
      routeStanza(session, xml('message', { type: 'chat', from: boris, to: anna, id }, xml('body', {}, id)))
      await vi.waitFor(() => expect(messagesWith(boris).map((message) => message.id)).toContain(id))
      await settle()
      expect(crashes()).toEqual([])
    }),
    tries(100),
  )
  vi.mocked(log.error).mockRestore()
})

test('a text arrives at once, whatever element of a feature stands beside it', async () => {
  startAfresh()
  const avatar = xml('items', { node: 'urn:xmpp:avatar:metadata' }, xml('item', { id: 'a' }))
  const beside = [
    xml('geo-pos', { xmlns: NS.GEO }),
    xml('propose', { xmlns: NS.JINGLE_MESSAGE, id: 'c1' }),
    xml('registered', { xmlns: 'urn:tremzor:push:0' }),
    xml('event', { xmlns: `${NS.PUBSUB}#event` }, avatar),
  ]
  for (const [n, element] of beside.entries())
    routeStanza(
      session,
      xml('message', { type: 'chat', from: boris, to: anna, id: `b${n}` }, xml('body', {}, 'Эй'), element),
    )
  await vi.waitFor(() =>
    expect(messagesWith(boris).map(({ id }) => id)).toEqual(expect.arrayContaining(['b0', 'b1', 'b2', 'b3'])),
  )
})

test('a stranger changes nothing that isn’t his', async () => {
  const sender = fc.constantFrom(eve, `${eve}/x`, `${eve}/${boris}`)
  await fc.assert(
    fc.asyncProperty(fc.array(stanzaFrom(sender), { minLength: 1, maxLength: 10 }), async (stanzas) => {
      startAfresh()
      const { contacts } = useSession.getState()
      const mine = () =>
        useSession
          .getState()
          .contacts.filter(({ jid }) => jid !== eve)
          .toSorted((a, b) => (a.jid < b.jid ? -1 : 1))
      const before = [mine(), messagesWith(boris), messagesWith(room)]
      for (const stanza of stanzas) routeStanza(session, stanza)
      await settle()
      await settle()
      expect(contacts).toHaveLength(2)
      expect([mine(), messagesWith(boris), messagesWith(room)]).toEqual(before)
    }),
    tries(100),
  )
})
