import { act } from 'react'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { emptyDatabases } from '@/core/testing/emptyDatabases'
import { accountReset } from '@/core/account/accountReset'
import { useSession } from '@/core/session/sessionStore'
import { useSettings } from '@/core/settings/settingsStore'
import { mount } from '@/look/testing/mount'
import { isTokenOpening, savePassportSession } from '@/passport/binding/passportToken'
import { beginTelegramBind, setTelegramHandle } from '@/passport/binding/telegramRecords'
import { TelegramBinding } from '@/passport/card/TelegramBinding'

beforeEach(() => {
  emptyDatabases()
  useSettings.getState().patch({ passportRelayUrl: 'https://relay.test' })
  useSession.setState({ jid: 'anna@a.test/phone' })
})
afterEach(() => vi.unstubAllGlobals())

test('a token that the relay takes back binds nobody any more', async () => {
  let answer = (_response: Response) => {}
  vi.stubGlobal('fetch', () => new Promise<Response>((resolve) => (answer = resolve)))
  setTelegramHandle('anna_tg')
  savePassportSession('token-7')
  await vi.waitFor(() => expect(JSON.stringify(Object.entries(localStorage))).toContain('sealed:'))
  const close = mount(<TelegramBinding>{null}</TelegramBinding>)
  expect(document.body.textContent).toContain('подтверждён · anna_tg')
  await act(async () => {
    await new Promise((resolve) => setTimeout(resolve, 20))
    answer(new Response('', { status: 401 }))
    await new Promise((resolve) => setTimeout(resolve, 20))
  })
  expect(document.body.textContent).toContain('не привязан')
  expect(document.body.textContent).toContain('Привязать Telegram')
  close()
})

test('a token of another relay binds nobody here, however late it is opened', async () => {
  setTelegramHandle('anna_tg')
  savePassportSession('token-8')
  await vi.waitFor(() => expect(JSON.stringify(Object.entries(localStorage))).toContain('sealed:'))
  for (const forget of accountReset) forget() // as after a restart
  useSettings.getState().patch({ passportRelayUrl: 'https://other.test' })
  const close = mount(<TelegramBinding>{null}</TelegramBinding>)
  expect(document.body.textContent).toContain('подтверждён')
  await act(() => vi.waitFor(() => expect(isTokenOpening()).toBe(false)))
  expect(document.body.textContent).toContain('не привязан')
  close()
})

test('a request is for the relay that it was made for, and can be taken back there', async () => {
  const asked: string[] = []
  vi.stubGlobal('fetch', (address: string) => {
    asked.push(new URL(address).host)
    return Promise.resolve(Response.json({ status: 'pending' }))
  })
  useSession.setState({ jid: 'vera@a.test/phone' })
  const setRelay = (passportRelayUrl: string) =>
    act(async () => {
      useSettings.getState().patch({ passportRelayUrl })
      await new Promise((resolve) => setTimeout(resolve, 20))
    })
  beginTelegramBind()
  const close = mount(<TelegramBinding>{null}</TelegramBinding>)
  await act(() => vi.waitFor(() => expect(asked).toHaveLength(1)))
  expect(document.body.textContent).toContain('ждём ответ бота')
  for (const address of ['https://other.test', '']) {
    await setRelay(address)
    expect(document.body.textContent).toContain('не привязан')
    expect(document.body.textContent).not.toContain('Отменить запрос')
  }
  await setRelay('https://relay.test')
  expect(new Set(asked)).toEqual(new Set(['relay.test']))
  const cancel = [...document.querySelectorAll('button')].find((button) => button.textContent === 'Отменить запрос')!
  act(() => cancel.click())
  expect(document.body.textContent).toContain('не привязан')
  close()
})
