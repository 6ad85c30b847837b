import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { announce } from '@/core/appBus'
import { useSession } from '@/core/session/sessionStore'
import { useSettings } from '@/core/settings/settingsStore'
import {
  changeChatNotification,
  clearChatNotification,
  followPresses,
  forgetChatNotifications,
  initLocalNotifications,
  notificationIdFor,
  notifyIncomingMessage,
} from '@/settings/android/chatNotifications'
import { isScreenShown, openNotifiedChat } from '@/xmpp/ports'

const shown = vi.fn((_message: object) => Promise.resolve())
const done = () => Promise.resolve({})
let covered = true
let allowed = 'denied'
let pressed = ''

beforeEach(() => {
  shown.mockClear()
  covered = true
  window.tremzorNative = {
    platform: 'android',
    plugins: {
      KeepAlive: {
        showMessageNotification: shown,
        hideMessageNotification: done,
        takeOpenChat: () => Promise.resolve({ peer: pressed }),
        appCovered: () => Promise.resolve({ covered }),
      },
      LocalNotifications: {
        requestPermissions: () => Promise.resolve({ display: allowed }),
        deleteChannel: done,
        createChannel: done,
        addListener: done,
        cancel: done,
      },
    },
  }
})
afterEach(() => {
  forgetChatNotifications()
  useSettings.setState({ showNotifications: true, soundOnMessage: true })
  delete window.tremzorNative
})

const from = 'boris@kavinta.test/phone'
const write = (body: string, id?: string) => notifyIncomingMessage({ from, fromName: 'Борис', id, body })
const last = () => shown.mock.lastCall?.[0]

test('a chat has one notification with its last lines, which rings once a minute', async () => {
  for (const body of ['раз', 'два', 'три']) await write(body)
  const id = notificationIdFor('boris@kavinta.test')
  expect(shown.mock.calls.map(([message]) => (message as { ring: boolean }).ring)).toEqual([true, false, false])
  expect(last()).toMatchObject({ id, title: 'Борис', body: 'раз\nдва\nтри', peer: 'boris@kavinta.test' })
  await clearChatNotification(from)
  await write('я'.repeat(100))
  expect(last()).toMatchObject({ body: `${'я'.repeat(80)}…`, ring: true })
  forgetChatNotifications()
  await write('новому хозяину')
  expect(last()).toMatchObject({ body: 'новому хозяину' })
})

test('what was corrected or deleted meanwhile changes without a sound, and leaves the rest', async () => {
  const change = (id: string, body: string) => changeChatNotification({ from, fromName: 'Борис', id, body })
  await write('Превет', 'a')
  await write('Сбор в 15:00', 'b')
  await change('a', '')
  expect(last()).toMatchObject({ body: 'Сбор в 15:00', ring: false })
  await change('b', 'Сбор в 13:00')
  expect(last()).toMatchObject({ body: 'Сбор в 13:00', ring: false })
  covered = false
  await change('b', 'Сбор в 14:00')
  covered = true
  expect(last()).toMatchObject({ body: 'Сбор в 13:00' }) // he sees the chat itself
  await write('Мы будем')
  expect(last()).toMatchObject({ body: 'Сбор в 14:00\nМы будем' })
})

test('whoever sees the phone’s screen reads neither who writes nor what', async () => {
  const hideScreen = isScreenShown.connect(() => true)
  await write('Код 4711')
  hideScreen()
  expect(last()).toMatchObject({
    title: 'Tremzor',
    body: 'Новое сообщение. Пока виден ваш экран, текст скрыт.',
    peer: 'boris@kavinta.test',
  })
})

test('nothing shows in front, or once notifications are off', async () => {
  covered = false
  await write('вижу')
  covered = true
  useSettings.setState({ showNotifications: false })
  await write('тихо')
  expect(shown).not.toHaveBeenCalled()
  useSettings.setState({ showNotifications: true, soundOnMessage: false })
  await write('без звука')
  expect(last()).toMatchObject({ body: 'без звука', ring: false })
})

test('who allows notifications later gets them in the same run', async () => {
  expect(await initLocalNotifications()).toBe(false)
  allowed = 'granted'
  expect(await initLocalNotifications()).toBe(false)
  expect(await initLocalNotifications({ granted: true })).toBe(true)
})

test('a pressed notification opens its chat, also the one that started the program', async () => {
  const opened = vi.fn()
  openNotifiedChat.connect(opened)
  pressed = 'boris@kavinta.test'
  await followPresses()
  expect(opened).not.toHaveBeenCalled() // nobody is signed in yet
  useSession.getState().setConnecting('anna@kavinta.test')
  useSession.getState().setOnline('anna@kavinta.test/phone')
  pressed = 'vera@kavinta.test'
  document.dispatchEvent(new Event('visibilitychange'))
  await vi.waitFor(() => expect(opened).toHaveBeenCalledTimes(2))
  announce('tremzor-open-chat', 'gleb@kavinta.test')
  expect(opened.mock.calls.flat()).toEqual(['boris@kavinta.test', 'vera@kavinta.test', 'gleb@kavinta.test'])
  useSession.getState().reset()
})
