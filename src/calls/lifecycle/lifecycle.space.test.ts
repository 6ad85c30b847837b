import { expect, test, vi } from 'vitest'
import { FakePeerMedia } from '@/calls/testing/fakePeerMedia'
import { openPhones, type Phone } from '@/calls/testing/phones'
import { NS } from '@/core/namespaces'
import { bareJid } from '@/core/jid'
import { prepareTestDevices } from '@/crypto/testing/device'
import { xml } from '@/xmpp/client/createXmppClient'

prepareTestDevices()

const calls = (from: Phone, to: Phone) => from.calls.startOutgoing(bareJid(to.jid), ['audio'])
const BUSY = 'failed: Собеседник сейчас в другом звонке'

test('two people talk; a third one is told that the line is busy, and leaves a missed call', async () => {
  const [anna, boris, clara] = (await openPhones('anna', 'boris', 'clara')) as [Phone, Phone, Phone]
  await calls(anna, boris)
  await expect(calls(anna, clara)).rejects.toThrow('Звонок уже идёт')
  await boris.rings()
  await boris.calls.acceptIncoming()
  await Promise.all([anna.talks(), boris.talks()])
  await calls(clara, boris)
  await vi.waitFor(() => expect(clara.states.at(-1)).toBe(BUSY), 10_000)
  await anna.calls.hangup()
  await boris.isFree()
  expect(anna.states).toEqual(['proposing', 'ringing', 'connecting', 'active', 'ended'])
  expect(boris.states).toEqual(['ringing', 'connecting', 'active', 'ended'])
  expect([anna.notes(), boris.notes()]).toEqual([[], ['missed']])

  await calls(boris, clara) // hers failed, which blocks nothing
  await clara.rings()
  clara.calls.rejectIncoming()
  await boris.isFree()
})

test('a talk goes on when only the reply to its answer got lost', async () => {
  const [anna, boris] = (await openPhones('anna', 'boris')) as [Phone, Phone]
  const { iqCaller } = boris.client
  const request = iqCaller.request.bind(iqCaller)
  vi.spyOn(iqCaller, 'request').mockImplementation(async (iq) => {
    const reply = await request(iq)
    if (iq.getChild('call')) throw new Error('timeout')
    return reply
  })
  await calls(anna, boris)
  await boris.rings()
  await boris.calls.acceptIncoming()
  await anna.talks()
  await anna.calls.hangup()
  await boris.isFree()
  expect(boris.states).toEqual(['ringing', 'connecting', 'active', 'ended'])
})

test('who hangs up before the answer leaves a missed call', async () => {
  const [anna, boris] = (await openPhones('anna', 'boris')) as [Phone, Phone]
  await calls(anna, boris)
  await boris.rings()
  await anna.calls.hangup()
  await boris.isFree()
  expect([anna.notes(), boris.notes()]).toEqual([[], ['missed']])
})

test('who hangs up without having answered the question for the microphone can call again at once', async () => {
  const [anna, boris] = (await openPhones('anna', 'boris')) as [Phone, Phone]
  vi.spyOn(FakePeerMedia.prototype, 'getLocalMedia').mockReturnValueOnce(new Promise(() => {}))
  const asks = calls(anna, boris)
  await boris.rings()
  await anna.calls.hangup()
  await asks
  await boris.isFree()
  await calls(anna, boris)
  await boris.rings()
})

test('who hangs up on a line that is just gone is heard once it is back', async () => {
  const [anna, boris] = (await openPhones('anna', 'boris')) as [Phone, Phone]
  await calls(anna, boris)
  await boris.rings()
  vi.spyOn(anna.client, 'send').mockRejectedValueOnce(new Error('no line'))
  anna.useSession.getState().setConnecting()
  await anna.calls.hangup()
  expect(boris.calls.current?.state).toBe('ringing')
  anna.useSession.getState().setOnline(anna.jid)
  await boris.isFree()
})

test.each(['before', 'right after'])('whose line breaks %s he answers talks once it is there', async (when) => {
  const [anna, boris] = (await openPhones('anna', 'boris')) as [Phone, Phone]
  await calls(anna, boris)
  await boris.rings()
  const session = boris.useSession.getState()
  if (when === 'before') session.setReconnecting()
  const answering = boris.calls.acceptIncoming()
  session.setReconnecting()
  await vi.waitFor(() => expect(boris.calls.current?.note).toBe('Ждём связь с сервером…'))
  session.setOnline(boris.jid)
  await answering
  await Promise.all([anna.talks(), boris.talks()])
  expect(boris.calls.current?.note).toBeUndefined()
})

/** The next signal of the phone gets lost with its connection. Settles once that is back. */
async function loseSignal({ client, useSession, jid }: Phone, way: 'message' | 'iq'): Promise<void> {
  const { iqCaller } = client
  const [send, request] = [client.send.bind(client), iqCaller.request.bind(iqCaller)]
  useSession.getState().setReconnecting()
  await new Promise<void>((resolve) => {
    const lose = () => {
      resolve()
      return Promise.reject(new Error('no line'))
    }
    if (way === 'iq')
      vi.spyOn(iqCaller, 'request').mockImplementation((iq) => (iq.getChild('call') ? lose() : request(iq)))
    else vi.spyOn(client, 'send').mockImplementation((stanza) => (stanza.is('message') ? lose() : send(stanza)))
  })
  await new Promise((resolve) => setTimeout(resolve, 100))
  Object.assign(client, { send })
  Object.assign(iqCaller, { request })
  useSession.getState().setOnline(jid)
}

const PROCEED = 'that somebody took the call'

test.each<[word: string, who: 'anna' | 'boris', at: 'getLocalMedia' | 'createAnswer']>([
  [PROCEED, 'boris', 'getLocalMedia'],
  ['the offer', 'anna', 'getLocalMedia'],
  ['the answer', 'boris', 'createAnswer'],
])('a line that breaks after the answer swallows %s: they talk once it is back', async (word, who, at) => {
  const [anna, boris] = (await openPhones('anna', 'boris')) as [Phone, Phone]
  await calls(anna, boris)
  await boris.rings()
  const media = FakePeerMedia.prototype
  const answer = { ...(await new FakePeerMedia([], {}).createOffer()), type: 'answer' as const }
  let lost: Promise<void> | undefined
  const reach = (step: typeof at) => {
    if (step === at) lost = loseSignal(who === 'anna' ? anna : boris, word === PROCEED ? 'message' : 'iq')
  }
  vi.spyOn(media, 'getLocalMedia').mockImplementationOnce(function (this: FakePeerMedia) {
    reach('getLocalMedia')
    return Promise.resolve(this.localStream)
  })
  vi.spyOn(media, 'createAnswer').mockImplementationOnce(() => {
    reach('createAnswer')
    return Promise.resolve(answer) // nobody is connected before the caller has it
  })
  await boris.calls.acceptIncoming()
  await anna.talks()
  await lost
  expect(boris.calls.current?.state).toBe('connecting')
})

test('who answers and is asked for his microphone isn’t given up, and when it stays shut, the caller reads that', async () => {
  const [anna, boris] = (await openPhones('anna', 'boris')) as [Phone, Phone]
  await calls(anna, boris)
  await boris.rings()
  let refuse = (_reason: Error) => {}
  const question = new Promise<object>((_resolve, reject) => (refuse = reject))
  vi.spyOn(FakePeerMedia.prototype, 'getLocalMedia').mockReturnValueOnce(question)
  void boris.calls.acceptIncoming()
  await vi.waitUntil(() => anna.calls.current?.answeredAt, 10_000)
  refuse(new Error('Нет доступа к микрофону'))
  await anna.isFree()
  expect(anna.states.at(-1)).toBe('failed: Собеседник ответил, но его микрофон не включился')
})

test('two people who call each other at once are connected', async () => {
  const [anna, boris] = (await openPhones('anna', 'boris')) as [Phone, Phone]
  await Promise.all([calls(anna, boris), calls(boris, anna)])
  await Promise.all([anna.talks(), boris.talks()])
  expect(anna.calls.current!.id).toBe(boris.calls.current!.id)
  expect([...anna.states, ...boris.states]).not.toContain(BUSY)
})

test('who merely sees our presence rings nowhere, by invitation or by offer', async () => {
  const [vera, boris] = (await openPhones('vera', 'boris')) as [Phone, Phone]
  const { contacts, setContacts } = boris.useSession.getState()
  setContacts(contacts.map((contact) => ({ ...contact, subscription: 'from' })))
  const content = xml('content', { name: '0' }, xml('description', { xmlns: NS.JINGLE_RTP, media: 'audio' }))
  const initiate = xml('jingle', { xmlns: NS.JINGLE, sid: 'c1', action: 'session-initiate' }, content)
  const offer = async (id: string) =>
    vera.client.iqCaller.request(await vera.sealCallIq(xml('iq', { type: 'set', to: boris.jid, id }, initiate)))
  await expect(offer('j1')).rejects.toMatchObject({ condition: 'item-not-found' })
  await calls(vera, boris)
  await vera.calls.hangup()
  await calls(vera, boris) // its signals come after those of the first
  expect(boris.states).toEqual([])
  await calls(boris, vera)
  await expect(offer('j2')).rejects.toMatchObject({ condition: 'item-not-found' }) // nor does she hear that he talks
})

test('a phone whose keys are those of an earlier day opens a signal at the second attempt', async () => {
  const [anna, boris] = (await openPhones('anna', 'boris')) as [Phone, Phone]
  const { runWorkerOperation, workerRequest } = await import('@/crypto/keys/workerClient') // of the phone opened last
  anna.client.on('stanza', (stanza) => void (stanza.is('message') && anna.reads(stanza)))
  const jingle = xml('jingle', { xmlns: NS.JINGLE, sid: 'c1', action: 'session-info' })
  const signal = async (from: Phone, to: Phone) =>
    from.client.iqCaller
      .request(await from.sealCallIq(xml('iq', { type: 'set', to: to.jid, id: `i-${Math.random()}` }, jingle)))
      .then(
        () => true,
        () => false,
      )
  const bothHear = async () => (await signal(anna, boris)) && signal(boris, anna)
  expect(await bothHear()).toBe(true)
  const snapshot = await runWorkerOperation(() => workerRequest({ op: 'dumpSnapshot' }))
  for (let n = 0; n < 2; n++) expect(await bothHear()).toBe(true)
  await runWorkerOperation(() => workerRequest({ op: 'loadSnapshot', snapshot }))
  expect(await signal(anna, boris)).toBe(false)
  await vi.waitFor(async () => expect(await signal(anna, boris)).toBe(true), { timeout: 10_000, interval: 1000 })
})

test('a phone that a push woke asks for the call that it missed, and takes it', async () => {
  const [anna, boris] = (await openPhones('anna', 'boris')) as [Phone, Phone]
  const { contacts, setContacts } = boris.useSession.getState()
  setContacts(contacts.map((contact) => ({ ...contact, subscription: 'none' }))) // the contacts aren't read yet
  await calls(anna, boris)
  const { id } = anna.calls.current!
  const answering = boris.acceptPushedCall(id, anna.jid)
  setContacts(contacts)
  await answering
  await Promise.all([anna.talks(), boris.talks()])
  expect(boris.calls.current!.id).toBe(id)
})
