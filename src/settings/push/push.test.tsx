import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { prepareForSleep } from '@/settings/android/phoneDuties'
import { notePushAck } from '@/settings/push/gatewayRegistration'
import { getPushState, initPush } from '@/settings/push/initPush'
import { disableServerPush } from '@/settings/push/serverPush'
import { isAllowedPushEndpoint } from '@/settings/push/webPush'
import { pushReport } from '@/settings/sections/pushReport'
import type { Element, XmppClient } from '@/xmpp/client/createXmppClient'
import { setLocalJid, setXmpp } from '@/xmpp/client/sessionRuntime'
import { ensureNotifyPermission } from '@/xmpp/notify/desktopNotification'

vi.mock('@/core/deployment', async (original) => ({ ...(await original<object>()), PUSH_SERVER_KEY: 'key' }))

const gateway = 'push@kavinta.test/gateway'
let sent: Element[]
/** What the server was asked for. */
let asked: string[]
const clientNow = () => {
  const client = {
    send: (stanza: Element) => Promise.resolve(void sent.push(stanza)),
    iqCaller: {
      request(iq: Element) {
        asked.push(...iq.getChildElements().map(({ name }) => name))
        return Promise.resolve({ getChild: () => undefined })
      },
    },
  } as unknown as XmppClient
  setXmpp(client)
  return client
}
let registered = (_token: { value: string }) => {}

beforeEach(() => {
  vi.useFakeTimers()
  localStorage.clear()
  localStorage.setItem('tremzorchat-push-node:v2:anna%40kavinta.test', 'dev-0123456789ab') // too short
  sent = []
  asked = []
  setLocalJid('anna@kavinta.test/1')
  window.tremzorNative = {
    platform: 'android',
    plugins: {
      PushNotifications: {
        requestPermissions: () => Promise.resolve({ receive: 'granted' }),
        register: () => Promise.resolve(registered({ value: 'token' })),
        addListener: (event: string, listener: typeof registered) => {
          if (event === 'registration') registered = listener
          return Promise.resolve({ remove: () => Promise.resolve() })
        },
      },
    },
  }
})
afterEach(() => {
  setXmpp(null)
  setLocalJid(null)
  delete window.tremzorNative
  vi.useRealTimers()
})

test('who allows notifications in the system settings is registered when he comes back', async () => {
  clientNow()
  let allowed = 'denied'
  const display = () => Promise.resolve({ display: allowed })
  const done = () => Promise.resolve({})
  const createChannel = vi.fn(done)
  const { plugins } = window.tremzorNative!
  Object.assign(plugins.PushNotifications!, { requestPermissions: () => Promise.resolve({ receive: allowed }) })
  plugins.LocalNotifications = {
    checkPermissions: display,
    requestPermissions: display,
    deleteChannel: done,
    createChannel,
    addListener: done,
  }
  await prepareForSleep()
  const comeBack = async () => {
    document.dispatchEvent(new Event('visibilitychange'))
    await vi.advanceTimersByTimeAsync(10)
  }
  await comeBack()
  expect([createChannel.mock.calls.length, sent.length]).toEqual([0, 0])
  allowed = 'granted'
  await comeBack()
  expect([createChannel.mock.calls.length, sent.length]).toEqual([2, 1])
})

test('an Android phone asks for the microphone before the first call, and once in each run', async () => {
  clientNow()
  const requestCallPermissions = vi.fn(() => Promise.resolve({ microphone: false }))
  const checkPermissions = () => Promise.resolve({ microphone: 'prompt' })
  window.tremzorNative!.plugins.CallAudio = { checkPermissions, requestCallPermissions }
  // Again after the connection was gone for a moment.
  for (let times = 0; times < 2; times++) await Promise.all([prepareForSleep(), vi.advanceTimersByTimeAsync(60_000)])
  expect(requestCallPermissions.mock.calls).toEqual([[{ video: false }]])
})

test('a browser whose question stays open for long is registered after the answer', async () => {
  vi.stubGlobal('__WEB_SHELL__', true)
  delete window.tremzorNative
  const notification = { permission: 'default', requestPermission: () => new Promise(() => {}) }
  vi.stubGlobal('Notification', notification)
  vi.stubGlobal('PushManager', Object)
  const permission = Object.assign(new EventTarget(), { state: 'prompt' })
  const subscription = {
    toJSON: () => ({ endpoint: 'https://fcm.googleapis.com/x', keys: { p256dh: 'p', auth: 'a' } }),
  }
  const registration = Object.assign(new EventTarget(), {
    pushManager: { getSubscription: () => Promise.resolve(subscription) },
  })
  const found = () => Promise.resolve(registration)
  const browser = {
    permissions: { query: () => Promise.resolve(permission) },
    serviceWorker: Object.assign(new EventTarget(), { register: found, getRegistration: found, ready: found() }),
  }
  for (const [name, value] of Object.entries(browser))
    Object.defineProperty(navigator, name, { value, configurable: true })
  clientNow()
  void ensureNotifyPermission() // the start asks
  await initPush()
  expect(sent).toHaveLength(0)

  notification.permission = permission.state = 'granted'
  permission.dispatchEvent(new Event('change'))
  await vi.advanceTimersByTimeAsync(10)
  expect(sent).toHaveLength(1)
  for (const name of Object.keys(browser)) Reflect.deleteProperty(navigator, name)
  vi.unstubAllGlobals()
})

test('only the gateway itself confirms this very registration', async () => {
  const client = clientNow()
  void initPush()
  await vi.advanceTimersByTimeAsync(10)
  const { id } = sent[0]!.attrs as { id: string }
  const { node } = getPushState()
  expect(node).toMatch(/^dev-[\da-f]{32}$/)
  expect(notePushAck('push@kavinta.test/other', node, id, client)).toBe(false)
  expect(notePushAck(gateway, 'dev-other', id, client)).toBe(false)
  expect(notePushAck(gateway, node, 'push1', client)).toBe(false)
  await vi.advanceTimersByTimeAsync(8000)
  expect(getPushState()).toMatchObject({
    error: 'Шлюз не подтвердил регистрацию уведомлений',
    gatewayAck: false,
    retryInMs: 5000 - 10,
  })

  await vi.advanceTimersByTimeAsync(5000)
  expect(sent).toHaveLength(2)
  expect(notePushAck(gateway, node, sent[1]!.attrs.id!, client)).toBe(true)
  await vi.advanceTimersByTimeAsync(10)
  expect(getPushState()).toMatchObject({ serverEnabled: true, error: null, retryInMs: null })

  clientNow() // a reconnect begins afresh
  expect(getPushState()).toMatchObject({ node, serverEnabled: false, gatewayAck: false })
})

test('a check just after signing in waits for the registration that the phone began meanwhile', async () => {
  const client = clientNow()
  const confirm = (nth: number) => notePushAck(gateway, getPushState().node, sent[nth]!.attrs.id!, client)
  const report = pushReport()
  await vi.advanceTimersByTimeAsync(10)
  confirm(0)
  void initPush()
  await vi.advanceTimersByTimeAsync(3000)
  confirm(1)
  await vi.advanceTimersByTimeAsync(10)
  expect(await report).toMatch(/подтвердил: да\nвключение: принято сервером\nготовность: готово/)
})

test('whoever signs out during a registration gets no pushes afterwards', async () => {
  const client = clientNow()
  void initPush()
  await vi.advanceTimersByTimeAsync(10)
  await disableServerPush()
  notePushAck(gateway, getPushState().node, sent[0]!.attrs.id!, client)
  await vi.advanceTimersByTimeAsync(600_000)
  expect(asked).toEqual(['disable'])
  expect(sent).toHaveLength(1)
})

test('whoever signs out on a dead connection gets no pushes in this browser', async () => {
  const unsubscribe = vi.fn(() => Promise.resolve(true))
  const pushManager = { getSubscription: () => Promise.resolve({ unsubscribe }) }
  vi.stubGlobal('navigator', { serviceWorker: { getRegistration: () => Promise.resolve({ pushManager }) } })
  const client = clientNow()
  await disableServerPush()
  expect(unsubscribe).not.toHaveBeenCalled()
  client.iqCaller.request = () => Promise.reject(new Error('disconnected'))
  await disableServerPush()
  setXmpp(null)
  await disableServerPush()
  vi.unstubAllGlobals()
  expect(unsubscribe).toHaveBeenCalledTimes(2)
})

test.each([
  ['https://fcm.googleapis.com/fcm/send/x', true],
  ['https://fcm.googleapis.com:443/x', true],
  ['https://fcm.googleapis.com:8443/x', false],
  ['https://fcm.googleapis.com/x#y', false],
  ['https://fcm.googleapis.com@evil.test/', false],
  ['https://evil.test/fcm.googleapis.com', false],
  ['http://fcm.googleapis.com/x', false],
  ['https://fcm.googleapis.com\\x', false],
  ['https://web.push.apple.com/x', true],
  ['https://wns2-par02p.notify.windows.com/w/?token=x', true],
  ['https://notify.windows.com.example/w/', false],
  ['https://evilnotify.windows.com/w/', false],
])('pushes may go to %s: %s', (endpoint, allowed) => expect(isAllowedPushEndpoint(endpoint)).toBe(allowed))
