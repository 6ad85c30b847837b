import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { useChatPrefs } from '@/core/chatprefs/chatPrefs'
import { NS } from '@/core/namespaces'
import { useSession } from '@/core/session/sessionStore'
import { findStoredMessage } from '@/core/session/storedMessages'
import { applyAction } from '@/xmpp/actions/applyAction'
import { takeBack } from '@/xmpp/actions/takeBack'
import { xml } from '@/xmpp/client/createXmppClient'
import { handleReceiptOrMarker } from '@/xmpp/markers/receiptsAndMarkers'
import {
  changeNotice,
  type IncomingMessage,
  isViewing,
  onChatOpened,
  onIncomingMessage,
} from '@/xmpp/notify/notificationPolicy'
import { androidNotifications, isScreenShown } from '@/xmpp/ports'
import type { ParsedMessage } from '@/xmpp/receiving/parsedMessage'
import { resetAccountState } from '@/xmpp/session/accountReset'
import { rememberBlobUrl } from '@/xmpp/sending/sentPreviews'
import { plug } from '@/xmpp/testing/plug'
import { wireMessaging } from '@/xmpp/wiring'

const shown = new Set<string>()
const noticeByTag = new Map<string, FakeNotification>()

class FakeNotification extends EventTarget {
  static permission = 'granted'
  readonly #text: string
  constructor(title: string, { body, tag = '' }: NotificationOptions) {
    super()
    this.#text = `${title}: ${body}`
    noticeByTag.get(tag)?.close()
    noticeByTag.set(tag, this)
    shown.add(this.#text)
  }
  close() {
    shown.delete(this.#text)
  }
}

beforeEach(() => {
  vi.useFakeTimers()
  return () => void vi.useRealTimers()
})

/** Until everything is told that is to be told. */
async function comes(message: IncomingMessage): Promise<void> {
  void onIncomingMessage(message)
  await vi.advanceTimersByTimeAsync(1000)
}

test('what the system shows of an account’s messages goes with the account', async () => {
  vi.stubGlobal('Notification', FakeNotification)
  window.tremzorchat = { platform: 'win32' } // a phone's shell shows its own
  vi.spyOn(document, 'hasFocus').mockReturnValue(false)
  wireMessaging()
  useSession.setState({ jid: 'anna@kavinta.test/1' })
  useSession.getState().setContacts([
    { jid: 'boris@kavinta.test', name: 'Борис' },
    { jid: 'masha@kavinta.test', name: 'Маша' },
  ])
  const text = { body: 'Код 4711', mine: false, fromArchive: false, inserted: true }
  const said = { id: 'm', to: 'anna@kavinta.test', body: text.body, ts: 1, mine: false }
  for (const from of ['boris@kavinta.test', 'masha@kavinta.test']) useSession.getState().addMessage({ ...said, from })
  await comes({ ...text, peerJid: 'boris@kavinta.test' })
  await comes({ ...text, peerJid: 'masha@kavinta.test' })
  expect([...shown]).toEqual(['Борис: Код 4711', 'Маша: Код 4711'])
  const hideScreen = isScreenShown.connect(() => true)
  await comes({ ...text, peerJid: 'vera@kavinta.test' })
  hideScreen()
  expect([...shown].at(-1)).toBe('Tremzor: Новое сообщение. Пока виден ваш экран, текст скрыт.')
  useSession.getState().markRead('masha@kavinta.test') // on another device
  expect([...shown][0]).toBe('Борис: Код 4711')
  expect(shown.size).toBe(2)
  resetAccountState()
  expect(shown.size).toBe(0)
  delete window.tremzorchat
})

test('a muted chat makes no sound, shows nothing and leaves the window alone', async () => {
  const signs: string[] = []
  class FakeAudio {
    pause() {}
    play = () => Promise.resolve(signs.push('sound'))
  }
  vi.stubGlobal('Audio', FakeAudio)
  vi.stubGlobal('Notification', FakeNotification)
  vi.spyOn(document, 'hasFocus').mockReturnValue(false)
  window.tremzorchat = { platform: 'win32', windowFlash: () => void signs.push('flash') }
  plug(androidNotifications.incoming, () => Promise.resolve(void signs.push('phone')))
  onTestFinished(() => {
    vi.unstubAllGlobals()
    delete window.tremzorchat
  })
  const text = { body: 'Привет', mine: false, fromArchive: false, inserted: true }
  useChatPrefs.getState().setMute('pavel@kavinta.test', -1)
  shown.clear()
  await comes({ ...text, peerJid: 'pavel@kavinta.test' })
  expect([...signs, ...shown]).toEqual([])
  await comes({ ...text, peerJid: 'lena@kavinta.test' })
  expect([...signs, ...shown]).toEqual(['phone', 'sound', 'flash', 'lena: Привет'])
})

test('who reads a chat has nothing more to see of it, also when the page was loaded anew meanwhile', async () => {
  const notices = new Map(['msg-boris@kavinta.test', 'msg-masha@kavinta.test'].map((tag) => [tag, tag]))
  const getNotifications = ({ tag }: GetNotificationOptions) => Promise.resolve([{ close: () => notices.delete(tag!) }])
  const serviceWorker = { getRegistration: () => Promise.resolve({ getNotifications }) }
  Object.defineProperty(navigator, 'serviceWorker', { value: serviceWorker, configurable: true })
  onChatOpened('boris@kavinta.test')
  await vi.waitFor(() => expect([...notices.keys()]).toEqual(['msg-masha@kavinta.test']))
  Reflect.deleteProperty(navigator, 'serviceWorker')
})

test('a burst alerts once, and its notice says all that isn’t taken back, as it was corrected; what follows once the chat was read alerts again', async () => {
  vi.stubGlobal('Notification', FakeNotification)
  vi.spyOn(document, 'hasFocus').mockReturnValue(false)
  const flashes: boolean[] = []
  window.tremzorchat = { platform: 'win32', windowFlash: (on) => void flashes.push(on) }
  onTestFinished(() => {
    vi.unstubAllGlobals()
    delete window.tremzorchat
  })
  const [me, peerJid] = ['anna@kavinta.test', 'boris@kavinta.test']
  useSession.setState({ jid: `${me}/1` })
  useSession.getState().setContacts([{ jid: peerJid, name: 'Борис' }])
  const says = async (body: string, { isReadAtTheComputer = false, isReadOnNewDevice = false } = {}) => {
    useSession.getState().addMessage({ id: body, from: peerJid, to: me, body, ts: Date.now(), mine: false })
    const told = comes({ id: body, body, peerJid, mine: false, fromArchive: false, inserted: true })
    if (isReadAtTheComputer) useSession.getState().markRead(peerJid)
    const mark = xml('displayed', { xmlns: NS.CHAT_MARKERS, id: body, gap: 'true' }) // it can't open those before
    if (isReadOnNewDevice)
      handleReceiptOrMarker(xml('message', { from: `${me}/2`, to: peerJid }, mark), { carbonSent: true, meBare: me })
    await told
    return { alerts: flashes.length, notices: [...shown] }
  }
  shown.clear()
  await says('Привет')
  expect(await says('Маму увезли')).toEqual({ alerts: 1, notices: ['Борис: Привет\nМаму увезли'] })
  takeBack(peerJid, findStoredMessage(peerJid, 'Привет')!)
  await vi.advanceTimersByTimeAsync(0)
  expect({ alerts: flashes.length, notices: [...shown] }).toEqual({ alerts: 1, notices: ['Борис: Маму увезли'] })
  const words = { id: 'ed1', from: peerJid, to: me, body: 'Маму увезли в Тулу', ts: Date.now(), mine: false }
  const msg = { ...words, encrypted: true, authenticatedSender: peerJid }
  applyAction(peerJid, { msg, correction: { replaceId: 'Маму увезли' } } as ParsedMessage)
  await vi.advanceTimersByTimeAsync(0)
  expect({ alerts: flashes.length, notices: [...shown] }).toEqual({ alerts: 1, notices: ['Борис: Маму увезли в Тулу'] })
  useSession.getState().markRead(peerJid) // on another device
  expect(await says('Точно?')).toEqual({ alerts: 2, notices: ['Борис: Точно?'] })
  useSession.getState().markRead(peerJid)
  expect(await says('Дым из окна!', { isReadAtTheComputer: true })).toEqual({ alerts: 2, notices: [] })
  const unread = await says('Ключи у соседки')
  expect(unread.notices).toEqual(['Борис: Ключи у соседки'])
  expect(await says('Спокойной ночи', { isReadOnNewDevice: true })).toEqual(unread)
})

test('a correction leaves the notice alone that another tab shows', async () => {
  window.tremzorchat = { platform: 'win32' }
  onTestFinished(() => {
    delete window.tremzorchat
  })
  const close = vi.fn()
  const getNotifications = () => Promise.resolve([{ close }])
  const serviceWorker = { getRegistration: () => Promise.resolve({ getNotifications }) }
  const locks = { request: (_name: string, _how: object, take: (lock: null) => unknown) => Promise.resolve(take(null)) }
  for (const [name, value] of Object.entries({ serviceWorker, locks })) {
    const before = Object.getOwnPropertyDescriptor(navigator, name)
    Object.defineProperty(navigator, name, { value, configurable: true })
    onTestFinished(() => {
      Reflect.deleteProperty(navigator, name)
      if (before) Object.defineProperty(navigator, name, before)
    })
  }
  const [me, peerJid] = ['anna@kavinta.test', 'gleb@kavinta.test']
  useSession.setState({ jid: `${me}/1` })
  const text = { id: 'a', body: 'В 15:00', mine: false }
  useSession.getState().addMessage({ ...text, from: peerJid, to: me, ts: Date.now() })
  await comes({ ...text, peerJid, fromArchive: false, inserted: true })
  changeNotice(peerJid, 'a', { ...findStoredMessage(peerJid, 'a')!, body: 'В 13:00' })
  await vi.advanceTimersByTimeAsync(0)
  expect(close).not.toHaveBeenCalled()
  changeNotice(peerJid, 'a')
  await vi.advanceTimersByTimeAsync(0)
  expect(close).toHaveBeenCalled()
})

test('whoever has touched nothing for two minutes, or writes on another device, sees no text until he is back', async () => {
  const peer = 'boris@kavinta.test'
  useSession.setState({ jid: 'anna@kavinta.test/1', activeJid: peer })
  vi.spyOn(document, 'hasFocus').mockReturnValue(true)
  window.dispatchEvent(new Event('keydown'))
  expect(await isViewing(peer)).toBe(true)
  vi.advanceTimersByTime(121_000)
  expect(await isViewing(peer)).toBe(false)
  window.dispatchEvent(new Event('keydown'))
  expect(await isViewing(peer)).toBe(true)
  const written = { peerJid: 'pavel@kavinta.test', body: 'Еду', mine: true, fromArchive: false }
  await comes({ ...written, inserted: false }) // here, and it came back from a group
  rememberBlobUrl('photo', 'blob:photo')
  await comes({ ...written, id: 'photo', inserted: true }) // likewise, before the server's word that it has left
  expect(await isViewing(peer)).toBe(true)
  await comes({ ...written, inserted: true })
  expect(await isViewing(peer)).toBe(false)
})
