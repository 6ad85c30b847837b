import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { accountReset } from '@/core/account/accountReset'
import { shouldSkipAutoLogin, setSkipAutoLogin } from '@/core/account/autoLoginFlag'
import { loadProfile } from '@/core/account/savedAccount'
import type { ChatMessage } from '@/core/session/chatMessage'
import { useSession } from '@/core/session/sessionStore'
import { useSettings } from '@/core/settings/settingsStore'
import { xml } from '@/xmpp/client/createXmppClient'
import { getLastLogin, getLocalJid } from '@/xmpp/client/sessionRuntime'
import { initLocalHistory, isLocalHistoryReady } from '@/xmpp/history/localHistory'
import { hangUpSilently, leaveCabinCall } from '@/xmpp/ports'
import { getTextOutbox } from '@/xmpp/outbox/appTextOutbox'
import { sendChatMessage } from '@/xmpp/sending/sendText'
import { disconnectXmpp, logoutXmpp } from '@/xmpp/session/closeSession'
import { connectXmpp } from '@/xmpp/session/connect'
import { connectPeer, makePeople, type Person, serviceUrl } from '@/xmpp/testing/people'
import { plug } from '@/xmpp/testing/plug'

beforeEach(() => useSettings.getState().patch({ xmppWsUrl: serviceUrl }))
afterEach(async () => {
  await disconnectXmpp()
  localStorage.clear()
  setSkipAutoLogin(false)
})

const session = () => useSession.getState()
const loginOf = ({ name, password }: Person, verified?: boolean) => ({ user: name, password, verified })
const textFrom = (peer: string, to: string): ChatMessage => ({
  id: 'm1',
  from: peer,
  to,
  body: 'Привет',
  ts: 1,
  mine: false,
})

async function changePassword(person: Person, password: string): Promise<void> {
  const { client } = await connectPeer(person, 'settings')
  const fields = [xml('username', {}, person.name), xml('password', {}, password)]
  await client.iqCaller.set(xml('query', { xmlns: 'jabber:iq:register' }, ...fields))
}

test('the next account finds nothing of the one before, whose history is complete', async () => {
  const [anna, boris] = await makePeople('anna', 'boris')
  const steps: string[] = []
  window.tremzorchat = {
    historyGetAll: () => Promise.resolve({ ok: true, chats: {} }),
    historyPut: (owner, _chat, messages) => {
      steps.push(`save ${messages.length} of ${owner}`)
      return Promise.resolve({ ok: true })
    },
  }
  onTestFinished(() => {
    delete window.tremzorchat
  })
  initLocalHistory()
  await connectXmpp(loginOf(anna!))
  await vi.waitFor(() => expect(isLocalHistoryReady()).toBe(true))
  session().addMessage(textFrom('masha@kavinta.test', anna!.jid))
  onTestFinished(accountReset.join(() => void steps.push('reset')))
  plug(hangUpSilently, () => Promise.resolve(void steps.push('hang up')))
  plug(leaveCabinCall, () => Promise.resolve(void steps.push('leave')))

  await connectXmpp(loginOf(boris!))
  expect(steps).toEqual(['hang up', 'leave', 'reset', `save 1 of ${anna!.jid}`])
  expect(session().messages).toEqual({})
  expect(getLocalJid()).toContain(boris!.jid)
})

test('a refused password opens the login form, and the next person there sees none of the former chats', async () => {
  const [anna, boris] = await makePeople('anna', 'boris')
  const saved = { user: anna!.name, domain: '', password: 'secret', rememberPassword: true, autoLogin: true }
  localStorage.setItem('tremzorchat-account', JSON.stringify(saved))
  await connectXmpp(loginOf(anna!))
  session().addMessage(textFrom('masha@kavinta.test', anna!.jid))
  await changePassword(anna!, 'новый')

  const skippedWhenGone: boolean[] = []
  const unsubscribe = useSession.subscribe(({ jid }, before) => {
    if (!jid && before.jid) skippedWhenGone.push(shouldSkipAutoLogin())
  })
  await expect(connectXmpp(loginOf(anna!))).rejects.toThrow('Неверный логин или пароль')
  unsubscribe()
  expect(skippedWhenGone).toEqual([true])
  await vi.waitFor(async () => expect((await loadProfile()).account).toBeNull())

  await connectXmpp(loginOf(boris!, false))
  expect(session().messages).toEqual({})
})

test('another saved account outlives a refused password', async () => {
  const [anna] = await makePeople('anna')
  const saved = { user: 'masha', domain: '', password: 'secret', rememberPassword: true, autoLogin: true }
  localStorage.setItem('tremzorchat-account', JSON.stringify(saved))
  await expect(connectXmpp({ user: anna!.name, password: 'чужой', verified: false })).rejects.toThrow()
  expect(shouldSkipAutoLogin()).toBe(false)
  expect((await loadProfile()).account?.user).toBe('masha')
})

test('a password that only was typed shows no account, also when the first try never reached the server', async () => {
  const [anna] = await makePeople('anna')
  const accounts = new Set<string | null>()
  const unsubscribe = useSession.subscribe(({ jid, conn }) => conn !== 'online' && accounts.add(jid))
  useSettings.getState().patch({ xmppWsUrl: 'ws://127.0.0.1:9/xmpp-websocket' })
  await expect(connectXmpp(loginOf(anna!, false))).rejects.toThrow('Нет связи с сервером')
  expect(session().conn).toBe('reconnecting')

  expect(await connectXmpp({ ...getLastLogin()!, url: serviceUrl })).toBe(true) // as the timer does
  unsubscribe()
  expect([...accounts]).toEqual([null])
  expect(getLastLogin()?.verified).toBe(true)
})

test('a text that still waits at logout is stored as not sent', async () => {
  const [anna, boris] = await makePeople('anna', 'boris')
  const stored: ChatMessage[][] = []
  window.tremzorchat = {
    historyGetAll: () => Promise.resolve({ ok: true, chats: {} }),
    historyPut: (_owner, _chat, messages) => Promise.resolve({ ok: stored.push(messages) > 0 }),
  }
  onTestFinished(() => {
    delete window.tremzorchat
  })
  initLocalHistory()
  getTextOutbox()
  await connectXmpp(loginOf(anna!))
  await vi.waitFor(() => expect(isLocalHistoryReady()).toBe(true))
  expect(await sendChatMessage(boris!.jid, 'Привет')).toBe('queued') // the keys aren't open
  await logoutXmpp()
  expect(stored.at(-1)).toMatchObject([
    { body: 'Привет', receipt: 'failed', sendError: 'Не отправилось до выхода из аккаунта' },
  ])
  expect(localStorage.getItem(`tremzor.textOutbox.${anna!.jid}`)).toBeNull()
})

test('logout ends a sign-in that still runs, and leaves the form filled', async () => {
  const [anna] = await makePeople('anna')
  const saved = { user: anna!.name, domain: '', password: 'secret', rememberPassword: true, autoLogin: true }
  localStorage.setItem('tremzorchat-account', JSON.stringify(saved))
  const signingIn = connectXmpp(loginOf(anna!))
  await logoutXmpp()
  expect(await signingIn).toBe(false)
  expect(session()).toMatchObject({ conn: 'idle', jid: null })
  expect((await loadProfile()).account).toMatchObject({ user: anna!.name, autoLogin: false })
})
