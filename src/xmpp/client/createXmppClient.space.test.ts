import { expect, onTestFinished, test, vi } from 'vitest'
import { DEFAULT_XMPP_DOMAIN } from '@/core/deployment'
import { createXmppClient, xml } from '@/xmpp/client/createXmppClient'
import { connectPeer, control, makePeople, serviceUrl } from '@/xmpp/testing/people'

function clientOf(username: string, password: string) {
  const client = createXmppClient({
    service: serviceUrl,
    domain: DEFAULT_XMPP_DOMAIN,
    username,
    password,
    resource: 'tremzorchat.ab12cd',
  })
  client.on('error', () => {})
  onTestFinished(() => client.stop().then(() => {}))
  return client
}

test('goes online once the resource is bound and stream management runs', async () => {
  const [anna] = await makePeople('anna')
  const client = clientOf(anna!.name, anna!.password)
  const atOnline: unknown[] = []
  client.on('online', (address) => atOnline.push([address.toString(), client.streamManagement.enabled]))
  await client.start()
  expect(atOnline).toEqual([[`${anna!.jid}/tremzorchat.ab12cd`, true]])
  expect(client.streamManagement.id).not.toBe('')
})

test('signs in with a Cyrillic password, and refuses a wrong one by its condition', async () => {
  const name = `ivan-${Math.random().toString(36).slice(2, 8)}`
  await control('people', `${name}:пароль`)
  await clientOf(name, 'пароль').start()
  await expect(clientOf(name, 'парол').start()).rejects.toMatchObject({
    name: 'SASLError',
    condition: 'not-authorized',
  })
})

test('proves the password without sending it where others could read along', async () => {
  const name = `ivan-${Math.random().toString(36).slice(2, 8)}`
  await control('people', `${name}:пароль`)
  const onOpenLine = (password: string) => {
    const client = clientOf(name, password)
    client.isSecure = () => false
    const sent: string[] = []
    client.on('send', (element) => sent.push(element.toString()))
    return { client, sent }
  }
  const { client, sent } = onOpenLine('пароль')
  await client.start()
  expect(sent[0]).toContain('SCRAM-SHA-1')
  await expect(onOpenLine('чужой').client.start()).rejects.toMatchObject({ condition: 'not-authorized' })
})

test('what is sent while signing in is refused, and the sign-in goes on', async () => {
  const [anna] = await makePeople('anna')
  const client = clientOf(anna!.name, anna!.password)
  const typing = new Promise((resolve) =>
    client.once('open', () => resolve(client.send(xml('message', { to: anna!.jid })))),
  )
  await Promise.all([client.start(), expect(typing).rejects.toThrow('Not connected')])
})

test('a stanza that is addressed to nobody doesn’t shift the receipts of those after it', async () => {
  const [anna] = await makePeople('anna')
  const client = clientOf(anna!.name, anna!.password)
  const errors: unknown[] = []
  client.on('error', (error) => errors.push(error))
  await client.start()
  await expect(client.send(xml('presence', { to: '@/anna' }))).rejects.toThrow()
  const received = new Promise((resolve) => client.streamManagement.on('ack', resolve))
  await client.send(xml('message', { to: anna!.jid }))
  await received
  await new Promise((done) => setTimeout(done))
  expect(errors).toEqual([])
})

test('an answer that was lost isn’t awaited for as long as others talk', async () => {
  const [anna] = await makePeople('anna')
  const client = clientOf(anna!.name, anna!.password)
  const take = client._onData.bind(client)
  client._onData = (data) => data.includes('lost') || take(data)
  await client.start()
  const talk = setInterval(() => void client.send(xml('message', { to: anna!.jid })), 100)
  onTestFinished(() => clearInterval(talk))
  const question = xml('iq', { type: 'get', id: 'lost' }, xml('query', { xmlns: 'jabber:iq:roster' }))
  await expect(client.iqCaller.request(question, 1000)).rejects.toMatchObject({ name: 'TimeoutError' })
})

test('a start fails when the socket closes before the session is online', async () => {
  const [anna] = await makePeople('anna')
  const client = clientOf(anna!.name, anna!.password)
  client.once('open', () => client.socket?.end())
  await expect(client.start()).rejects.toThrow('Closed while signing in')
})

test('answers requests once, and refuses those that nobody handles', async () => {
  const [anna, boris] = await makePeople('anna', 'boris')
  const annas = await connectPeer(anna!)
  const boriss = await connectPeer(boris!)
  annas.client.iqCallee.get('urn:test', 'known', () => xml('known', { xmlns: 'urn:test', answer: 'yes' }))
  const answer = await boriss.client.iqCaller.get(xml('known', { xmlns: 'urn:test' }), annas.jid)
  expect(answer?.attrs.answer).toBe('yes')
  await expect(boriss.client.iqCaller.get(xml('strange', { xmlns: 'urn:test' }), annas.jid)).rejects.toMatchObject({
    condition: 'service-unavailable',
  })
})

test('a refusal that names no reason ends its request, and is no error of the session', async () => {
  const [anna, boris] = await makePeople('anna', 'boris')
  const { client, jid } = await connectPeer(anna!)
  const errors: unknown[] = []
  client.on('error', (error) => errors.push(error))
  const silent = await connectPeer(boris!)
  const asked = new Promise<void>((resolve) =>
    silent.client.iqCallee.get('urn:test', 'query', () => (resolve(), new Promise(() => {}))),
  )
  const answer = client.iqCaller.request(
    xml('iq', { type: 'get', to: silent.jid, id: 'q1' }, xml('query', { xmlns: 'urn:test' })),
  )
  await asked
  void silent.client.send(xml('iq', { type: 'error', to: jid, id: 'q1' }, xml('error', { type: 'cancel' })))
  await expect(answer).rejects.toMatchObject({ condition: 'undefined-condition' })
  expect(errors).toEqual([])
})

test('a stanza that no frame holds is refused before it is written, and the line lives on', async () => {
  const [anna] = await makePeople('anna')
  const { client, jid } = await connectPeer(anna!)
  const lost = vi.fn()
  client.on('disconnect', lost)
  const message = (letters: number) => xml('message', { to: jid, type: 'chat' }, xml('body', {}, 'я'.repeat(letters)))
  await expect(client.send(message(64_000))).rejects.toThrow('Слишком много для одного сообщения.')
  const forMany = xml(
    'message',
    { to: jid },
    ...Array.from({ length: 600 }, () => xml('key', { rid: '1' }, 'k'.repeat(250))),
  )
  await expect(client.send(forMany)).rejects.toThrow('слишком много устройств')
  await client.send(message(32_000))
  await expect(client.iqCaller.get(xml('ping', { xmlns: 'urn:xmpp:ping' }))).resolves.toBeUndefined()
  expect(lost).not.toHaveBeenCalled()
})

test('a stanza whose address has no domain is dropped, and the next one is taken', () => {
  const client = clientOf('anna', 'secret')
  const taken: unknown[] = []
  client.on('stanza', ({ attrs }) => taken.push(attrs.id))
  for (const from of ['anna@', '/laptop', `boris@${DEFAULT_XMPP_DOMAIN}`])
    client._onElement(xml('message', { from, id: from }))
  expect(taken).toEqual([`boris@${DEFAULT_XMPP_DOMAIN}`])
})
