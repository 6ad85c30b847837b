import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { NS } from '@/core/namespaces'
import { useSession } from '@/core/session/sessionStore'
import { useSettings } from '@/core/settings/settingsStore'
import { liveStanzaBufferOf } from '@/xmpp/archive/startupBuffer'
import { xml } from '@/xmpp/client/createXmppClient'
import { getLocalJid, getXmpp, setXmpp } from '@/xmpp/client/sessionRuntime'
import { initLocalHistory } from '@/xmpp/history/localHistory'
import { keepNames } from '@/xmpp/roster/keptNames'
import { disconnectXmpp } from '@/xmpp/session/closeSession'
import { connectXmpp, wakeFromPush } from '@/xmpp/session/connect'
import { connectPeer, control, makePeople, serviceUrl } from '@/xmpp/testing/people'

vi.mock('@/xmpp/client/sessionRuntime', { spy: true })
beforeEach(() => useSettings.getState().patch({ xmppWsUrl: serviceUrl }))
afterEach(disconnectXmpp)

const session = () => useSession.getState()
const loginOf = (person: { name: string; password: string }) => ({ user: person.name, password: person.password })

test('signs in, shows itself to its contacts and tells them what it can do', async () => {
  const [anna, boris] = await makePeople('anna', 'boris')
  const boriss = await connectPeer(boris!)
  expect(await connectXmpp(loginOf(anna!))).toBe(true)
  expect(session()).toMatchObject({ conn: 'online', jid: getLocalJid(), error: null })
  expect(getLocalJid()).toMatch(new RegExp(`^${anna!.jid}/tremzorchat\\.[a-z0-9]{6}$`))

  const presence = await boriss.receives(({ name, attrs }) => name === 'presence' && attrs.from === getLocalJid())
  expect(presence.getChild('c')?.attrs).toMatchObject({ hash: 'sha-1', ver: 'xpGstf7pslg3b1tI5Ze/rJLiMb4=' })
  const info = await boriss.client.iqCaller.get(xml('query', { xmlns: NS.DISCO_INFO }), getLocalJid()!)
  expect(info!.getChildren('feature')).toHaveLength(22)
  await vi.waitFor(() => expect(session().contacts.map(({ jid }) => jid)).toEqual([boris!.jid]))
  await vi.waitFor(() => expect(session().contacts[0]!.resources).toEqual([boriss.jid]))
})

test('a wrong password ends the session, without another try', async () => {
  const [anna] = await makePeople('anna')
  await expect(connectXmpp({ user: anna!.jid, password: 'чужой' })).rejects.toThrow('Неверный логин или пароль')
  expect(session()).toMatchObject({ conn: 'error', jid: null, error: 'Неверный логин или пароль' })
})

test('nobody waits for the keys of a connection that never came about', async () => {
  vi.mocked(setXmpp).mockClear()
  useSettings.getState().patch({ xmppWsUrl: 'ws://127.0.0.1:1/nobody' })
  await expect(connectXmpp({ user: 'anna', password: 'x' })).rejects.toThrow()
  const clients = vi.mocked(setXmpp).mock.calls.flatMap(([client]) => client ?? [])
  expect(clients.map(liveStanzaBufferOf)).toEqual([undefined])
})

test('in a tunnel, where nothing is refused, the people whom the device knows are listed at once', async () => {
  initLocalHistory()
  const boris = { jid: 'boris@kavinta.test', name: 'Боря', subscription: 'both' } as const
  session().setConnecting('anna@kavinta.test')
  session().setContacts([boris])
  keepNames('people')
  session().reset()
  vi.stubGlobal('WebSocket', class extends EventTarget {})
  onTestFinished(() => void vi.unstubAllGlobals())
  void connectXmpp({ user: 'anna@kavinta.test', password: 'x' }).catch(() => {})
  await vi.waitFor(() => expect(session().contacts).toMatchObject([{ name: boris.name }]), 3000)
  expect(session().conn).toBe('connecting')
})

test('a dropped line comes back by itself', async () => {
  const [anna] = await makePeople('anna')
  await connectXmpp(loginOf(anna!))
  const states: string[] = []
  const unsubscribe = useSession.subscribe(({ conn }) => conn !== states.at(-1) && states.push(conn))
  useSettings.getState().patch({ xmppWsUrl: 'ws://127.0.0.1:1/half-typed' }) // for the next sign-in only
  await control('cut', anna!.jid)
  await vi.waitFor(() => expect(states).toEqual(['reconnecting', 'connecting', 'online']), 5000)
  unsubscribe()
})

test('without a network nobody waits for the end of his session', async () => {
  const [anna] = await makePeople('anna')
  await connectXmpp(loginOf(anna!))
  vi.spyOn(getXmpp()!, 'write').mockResolvedValue() // the server hears nothing any more
  const network = vi.spyOn(navigator, 'onLine', 'get').mockReturnValue(false)
  const start = performance.now()
  await disconnectXmpp()
  expect(performance.now() - start).toBeLessThan(1500)
  network.mockRestore()
})

test('a push finds the line dead that claims to be online', async () => {
  const [anna] = await makePeople('anna')
  await connectXmpp(loginOf(anna!))
  await Promise.all([wakeFromPush(), wakeFromPush()])
  expect(session().conn).toBe('reconnecting')
  expect(getXmpp()).toBeNull()
})
