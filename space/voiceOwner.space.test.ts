import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, onTestFinished, test, vi } from 'vitest'
import { listen } from '../devshell/pageServer.ts'
import { portBlocks } from './portBlocks.ts'
import { domain, type Space, startSpace } from './server.ts'

const folder = mkdtempSync(join(tmpdir(), 'voices-'))
let space: Space
let claim: Awaited<ReturnType<typeof listen>>

beforeAll(async () => {
  claim = await listen((_request, response) => response.end(), portBlocks())
  space = await startSpace({ folder, port: claim.port + 1, forTests: true, voiceOwner: true })
}, 30_000)
afterAll(async () => {
  await space.stop()
  await claim.stop()
  rmSync(folder, { recursive: true, force: true })
})

/** A device's own copy of the program, as far as voices need it. */
async function openDevice(username: string, resource: string, port = space.port) {
  vi.resetModules()
  const { createXmppClient } = await import('@/xmpp/client/createXmppClient')
  const runtime = await import('@/xmpp/client/sessionRuntime')
  const { useSession } = await import('@/core/session/sessionStore')
  const { startVoiceOwnership } = await import('@/calls/voice/voiceOwnership')
  const losses: string[] = []
  const signIn = async () => {
    const service = `ws://127.0.0.1:${port + 1}/xmpp-websocket`
    const client = createXmppClient({ service, domain, username, password: 'secret', resource })
    client.on('error', () => {})
    client.on('disconnect', () => useSession.getState().setReconnecting())
    const jid = (await client.start()).toString()
    onTestFinished(() => client.stop().then(() => {}))
    runtime.setXmpp(client)
    runtime.setDomain(domain)
    runtime.setLocalJid(jid)
    useSession.getState().setOnline(jid)
    return client
  }
  await signIn()
  return {
    losses,
    signIn,
    useSession,
    takes: (kind: 'call' | 'room', mayReconnect = false) =>
      startVoiceOwnership(kind, (reason) => losses.push(reason), mayReconnect),
  }
}

test('the device that claimed last has the voice, and the other one hears of it', async () => {
  await space.addPeople([{ name: 'anna', password: 'secret' }])
  const [phone, desk] = [await openDevice('anna', 'phone'), await openDevice('anna', 'desk')]
  const first = await phone.takes('call')
  expect(first.coordinated).toBe(true)
  const second = await desk.takes('call')
  await vi.waitFor(() => expect(phone.losses).toEqual(['replaced']))
  expect([first.current(), second.current()]).toEqual([false, true])
  second.release()
  expect((await phone.takes('call')).current()).toBe(true)
  expect(desk.losses).toEqual([])
})

test('a cut line ends a call; a cabin that comes back in time keeps its voice', async () => {
  await space.addPeople([{ name: 'boris', password: 'secret' }])
  const phone = await openDevice('boris', 'phone')
  const call = await phone.takes('call')
  await space.control('cut', `boris@${domain}`)
  await vi.waitFor(() => expect(phone.losses).toEqual(['connection']))
  expect(call.current()).toBe(false)

  await phone.signIn()
  const cabin = await phone.takes('room', true)
  await space.control('cut', `boris@${domain}`)
  await vi.waitFor(() => expect(phone.losses).toEqual(['connection', 'connection']))
  expect(await cabin.resume!()).toBe('unheard') // not online yet
  await phone.signIn()
  expect(await cabin.resume!()).toBe('resumed')
  expect(cabin.current()).toBe(true)
})

test('a line that breaks again while a cabin comes back only makes it ask once more', async () => {
  await space.addPeople([{ name: 'gleb', password: 'secret' }])
  const phone = await openDevice('gleb', 'phone')
  const cabin = await phone.takes('room', true)
  await space.restart(0)
  await vi.waitFor(() => expect(phone.losses).toEqual(['connection']))
  for (const end of ['unheard', 'unheard', 'resumed']) {
    const client = await phone.signIn()
    const answer = cabin.resume!()
    if (end === 'unheard') void client.disconnect()
    expect(await answer).toBe(end)
  }
  expect([cabin.current(), phone.losses]).toEqual([true, ['connection']])
})

test('a device whose right to speak ran out while it slept only has to ask again', async () => {
  await space.addPeople([{ name: 'dasha', password: 'secret' }])
  const phone = await openDevice('dasha', 'phone')
  const { getXmpp } = await import('@/xmpp/client/sessionRuntime')
  const client = getXmpp()!
  let token = ''
  client.on('stanza', (stanza) => (token = stanza.getChild('voice')?.attrs.token ?? token))
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  onTestFinished(() => void vi.useRealTimers())
  const cabin = await phone.takes('room', true)
  const { voiceCommand } = await import('@/calls/voice/voiceStanzas')
  await client.send(voiceCommand(domain, 'forgets', { action: 'release', token }))
  vi.advanceTimersByTime(15_000)
  vi.useRealTimers()
  await vi.waitFor(() => expect(phone.losses).toEqual(['connection']))
  expect([await cabin.resume!(), cabin.current()]).toEqual(['resumed', true])
})

test.each([
  ['keeps', []],
  ['loses', ['desk']],
])('a cabin %s its voice over a restart of the server when these other devices took it: %j', async (_end, others) => {
  await space.addPeople([{ name: 'vera', password: 'secret' }])
  const phone = await openDevice('vera', 'phone')
  const cabin = await phone.takes('room', true)
  await space.restart(0)
  await vi.waitFor(() => expect(phone.losses).toEqual(['connection']))
  await phone.signIn()
  for (const other of others) await (await openDevice('vera', other)).takes('room', true)
  expect(await cabin.resume!()).toBe(others.length === 0 ? 'resumed' : 'replaced')
  expect(cabin.current()).toBe(others.length === 0)
})

test('on a server without voices only a change of account ends one', async () => {
  const { makePeople } = await import('@/xmpp/testing/people')
  const [clara] = await makePeople('clara')
  const phone = await openDevice(clara!.name, 'phone', Number(process.env.SPACE_PORT))
  const call = await phone.takes('call')
  phone.useSession.getState().setReconnecting()
  expect([call.coordinated, call.current()]).toEqual([false, true])
  phone.useSession.getState().reset()
  expect([call.current(), phone.losses]).toEqual([false, ['connection']])
})
