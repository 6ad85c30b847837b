import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { fromBase64, toBase64 } from '@/core/bytes'
import { useSession } from '@/core/session/sessionStore'
import { type Element, xml, type XmppClient } from '@/xmpp/client/createXmppClient'
import { getLocalJid, getXmpp, setLocalJid, setXmpp } from '@/xmpp/client/sessionRuntime'
import { parseSignalChatMessage } from './signalParse'
import { cancelSignalQueue, flushAllSignalOutboxes, sendSignalModeText } from './signalQueue'
import type { SignalChatShell, SignalOutboxEntry } from './signalShell'

const ANNA = 'anna@kavinta.test'
const BORIS = 'boris@kavinta.test'

const encode = (text: string) => toBase64(new TextEncoder().encode(text))
const decode = (cipher: string) => new TextDecoder().decode(fromBase64(cipher))

/** The desktop shell's part, with a cipher that anybody can read. */
function fakeShell() {
  let waiting: SignalOutboxEntry[] = []
  const shell: SignalChatShell = {
    available: () => Promise.resolve(true),
    paired: () => Promise.resolve(true),
    localCard: () => Promise.resolve({ card: 'card', fingerprint: 'AB' }),
    inspectCard: () => Promise.resolve({ fingerprint: 'CD' }),
    pair: () => Promise.resolve(),
    queue(from, { id, peer, body }) {
      const devices = [{ jid: peer, id: 1, type: 3, cipher: encode(body) }]
      const entry = { id, body, ts: 7, frame: { id, from, to: peer, sender: 1, devices } }
      waiting.push(entry)
      return Promise.resolve(entry)
    },
    pending: () => Promise.resolve(waiting),
    sent: (_account, id) => Promise.resolve(void (waiting = waiting.filter((entry) => entry.id !== id))),
    open: (_account, { devices }) => Promise.resolve(decode(devices[0]!.cipher)),
    cancel: () => Promise.resolve(void (waiting = [])),
  }
  return shell
}

const before = { session: useSession.getState(), client: getXmpp(), jid: getLocalJid() }
let shell = fakeShell()
let written: Element[] = []
let answerPings = Promise.resolve()
/** Hears what the server says. */
let listener: ((stanza: Element) => void) | undefined

beforeEach(() => {
  shell = fakeShell()
  written = []
  answerPings = Promise.resolve()
  vi.stubGlobal('window', Object.assign(new EventTarget(), { tremzorSignalChat: shell }))
  vi.stubGlobal('localStorage', { getItem: () => null })
  const write = (stanza: Element) => Promise.resolve(void written.push(stanza))
  setXmpp({
    send: write,
    iqCaller: { request: (iq: Element) => write(iq).then(() => answerPings) },
    on: (event: string, listen: typeof listener) => event === 'stanza' && (listener = listen),
    removeListener: () => {},
  } as unknown as XmppClient)
  signsIn(ANNA)
})
afterEach(() => {
  vi.unstubAllGlobals()
  setXmpp(before.client)
  setLocalJid(before.jid)
  useSession.setState(before.session, true)
})

function signsIn(account: string): void {
  setLocalJid(`${account}/here`)
  useSession.setState({ jid: `${account}/here`, conn: 'online', messages: {}, contacts: [] })
}

const receipt = () => Object.values(useSession.getState().messages)[0]?.[0]?.receipt

it('a text goes out under the shell’s cipher and counts as sent once the server answered', async () => {
  let answer = () => {}
  answerPings = new Promise((resolve) => (answer = resolve))
  const sending = sendSignalModeText('signal-chat', ANNA, BORIS, 'Привет')
  await vi.waitFor(() => expect(written).toHaveLength(2))
  expect(receipt()).toBe('sending')
  answer()
  expect(await sending).toBe('sent')
  expect(receipt()).toBe('sent')

  const [message, ping] = written
  const { id } = message!.attrs
  expect(id).toMatch(/^signal-chat-/)
  expect(message!.toString()).toBe(
    `<message type="chat" to="${BORIS}" id="${id}"><origin-id xmlns="urn:xmpp:sid:0" id="${id}"/>` +
      '<body>[Encrypted message]</body><encryption xmlns="urn:xmpp:eme:0" namespace="urn:tremzor:signal-chat:1"/>' +
      `<encrypted xmlns="urn:tremzor:signal-chat:1" sender="1"><device jid="${BORIS}" id="1" type="3">${encode('Привет')}</device></encrypted>` +
      '<store xmlns="urn:xmpp:hints"/><request xmlns="urn:xmpp:receipts"/></message>',
  )
  expect(ping!.attrs.to).toBe('kavinta.test')

  signsIn(BORIS)
  message!.attrs.from = `${ANNA}/here`
  expect(await parseSignalChatMessage(message!, { meBare: BORIS })).toMatchObject({
    msg: { id, from: ANNA, body: 'Привет', mine: false, authenticatedSender: ANNA, cryptoProtocol: 'signal-chat' },
    wantsReceipt: true,
  })
})

it('what is written offline goes out with the next connection', async () => {
  useSession.setState({ conn: 'reconnecting' })
  expect(await sendSignalModeText('signal-chat', ANNA, BORIS, 'Позже')).toBe('queued')
  expect(written).toEqual([])
  expect(receipt()).toBe('sending')
  useSession.setState({ conn: 'online' })
  await flushAllSignalOutboxes(`${ANNA}/here`)
  expect(written).toHaveLength(2)
  expect(receipt()).toBe('sent')
})

it('what a full server gives back stays in the queue, and goes out by itself', async () => {
  vi.useFakeTimers()
  try {
    let answer = () => {}
    answerPings = new Promise((resolve) => (answer = resolve))
    const sending = sendSignalModeText('signal-chat', ANNA, BORIS, 'Привет')
    await vi.waitFor(() => expect(written).toHaveLength(2))
    const full = xml('error', { type: 'wait' }, xml('resource-constraint', {}))
    listener!(xml('message', { type: 'error', from: BORIS, id: written[0]!.attrs.id }, full))
    answer()
    expect(await sending).toBe('queued')
    expect(receipt()).toBe('sending')
    await vi.advanceTimersByTimeAsync(30_000)
    expect(written[2]!.toString()).toBe(written[0]!.toString())
    expect(receipt()).toBe('sent')
    expect(await shell.pending(ANNA)).toEqual([])
  } finally {
    vi.useRealTimers()
  }
})

it.each([
  ['blank', ' \n'],
  ['too long', 'я'.repeat(4097)],
  ['one for the program', 'urn:tremzor:message-action:1\n{}'],
])('refuses a text that is %s', async (_what, text) => {
  await expect(sendSignalModeText('signal-chat', ANNA, BORIS, text)).rejects.toThrow(
    'В этом режиме доступен обычный текст до 4096 знаков',
  )
})

it('stops at an entry that does not fit its frame', async () => {
  const { frame, ...entry } = await shell.queue(ANNA, { id: 'signal-chat-x', peer: BORIS, body: 'Чужое' })
  shell.pending = () => Promise.resolve([{ ...entry, frame: { ...frame, from: 'eva@kavinta.test' } }])
  await flushAllSignalOutboxes(ANNA)
  expect(written).toEqual([])
})

it('a chat whose queue is dropped gets nothing more, not even from a flush that runs', async () => {
  useSession.setState({ conn: 'reconnecting' })
  for (const text of ['Раз', 'Два']) await sendSignalModeText('signal-chat', ANNA, BORIS, text)
  useSession.setState({ conn: 'online' })
  let answer = () => {}
  answerPings = new Promise((resolve) => (answer = resolve))
  const flushed = flushAllSignalOutboxes(ANNA)
  await vi.waitFor(() => expect(written).toHaveLength(2))
  const cancelled = cancelSignalQueue(ANNA, BORIS)
  await new Promise((resolve) => setTimeout(resolve))
  answer()
  await flushed
  expect(await cancelled).toBe(true)
  expect(written).toHaveLength(2)
  expect(await shell.pending(ANNA)).toEqual([])

  shell.cancel = () => Promise.reject(new Error('disk'))
  expect(await cancelSignalQueue(ANNA, BORIS)).toBe(false)
})

const ID = 'signal-chat-0b0f7f0c-54c1-4d1e-9a53-6a8f6d1f2a11'
const NS = 'urn:tremzor:signal-chat:1'
const incoming = ({
  sender = '1',
  device = '1',
  type = '3',
  to = ANNA,
  body = '[Encrypted message]',
  devices = 1,
  cipher = encode('Привет'),
} = {}) =>
  xml(
    'message',
    { from: `${BORIS}/there`, to: `${ANNA}/here`, type: 'chat', id: ID },
    xml('body', {}, body),
    xml('encryption', { xmlns: 'urn:xmpp:eme:0', namespace: NS }),
    xml(
      'encrypted',
      { xmlns: NS, sender },
      ...Array.from({ length: devices }, () => xml('device', { jid: to, id: device, type }, cipher)),
    ),
  )

it('drops everything that has not exactly the expected form', async () => {
  const consumed = { kind: 'consumed' }
  expect(await parseSignalChatMessage(incoming(), { meBare: ANNA })).toMatchObject({ kind: 'text' })
  for (const wrong of [
    { sender: '2' },
    { device: '2' },
    { type: '1' },
    { to: BORIS },
    { body: 'Привет' },
    { devices: 2 },
    { devices: 0 },
    { cipher: 'не base64' },
    { cipher: 'A'.repeat(64_001) },
    { cipher: encode('urn:tremzor:room-invite:1\n{}') },
  ])
    expect(await parseSignalChatMessage(incoming(wrong), { meBare: ANNA }), JSON.stringify(wrong)).toEqual(consumed)
  expect(await parseSignalChatMessage(incoming(), { meBare: ANNA, forceMine: true })).toEqual(consumed)
})
