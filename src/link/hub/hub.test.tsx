import { act } from 'react'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { emptyDatabases } from '@/core/testing/emptyDatabases'
import { useSession } from '@/core/session/sessionStore'
import { storeLinkCard } from '@/link/book/deviceBook'
import { enrolledLinkId } from '@/link/device/enrollment'
import { LinkHub } from '@/link/hub/LinkHub'
import { savePeerPin } from '@/link/hub/savedPasswords'
import { awaitPair } from '@/link/pairing/awaitedPairs'
import { cacheLinkPair, notifyLinkPairListeners } from '@/link/pairing/pairCache'
import { linkPairScope } from '@/link/pairing/pairScope'
import { connectByNumber } from '@/link/session/connectByNumber'
import { connectToContact } from '@/link/session/connectToComputer'
import { IDLE_SESSION, useLinkSession } from '@/link/session/sessionState'
import { button, mount } from '@/look/testing/mount'

vi.mock('@/link/session/connectByNumber', () => ({ connectByNumber: vi.fn<() => string | null>(() => null) }))
vi.mock('@/link/session/connectToComputer', () => ({
  connectToContact: vi.fn<() => string | null>(() => null),
  connectTrusted: vi.fn<() => string | null>(() => null),
}))
vi.mock('@/link/pairing/pairStore', () => ({ loadLinkPairs: () => Promise.resolve(), revokeLinkPair: vi.fn() }))

const ME = 'anna@kavinta.test'
const BORIS = 'boris@kavinta.test'
const VERA = 'vera@kavinta.test'
const NUMBER = '222333444'

let unmount = () => {}
beforeEach(() => {
  window.tremzorchat = { platform: 'win32' }
  emptyDatabases()
  const contacts = [
    { jid: BORIS, name: 'Борис', subscription: 'both' },
    { jid: VERA, name: 'Вера', subscription: 'both' },
    { jid: 'stranger@kavinta.test', name: 'Чужой' }, // only wrote once
  ]
  useSession.setState({ jid: `${ME}/1`, conn: 'online', contacts })
})
afterEach(() => {
  unmount()
  vi.clearAllMocks()
  localStorage.clear()
  useLinkSession.setState(IDLE_SESSION, true)
  delete window.tremzorchat
})

const link = (jid: string) =>
  cacheLinkPair(linkPairScope(ME, enrolledLinkId(ME)!, jid)!, { peerId: NUMBER, fingerprint: 'a'.repeat(64) })
const open = async () => {
  unmount = mount(<LinkHub />)
  await act(async () => notifyLinkPairListeners())
}
const labelled = (label: string) =>
  [...document.querySelectorAll('label')].find(({ textContent }) => textContent === label)?.control as HTMLInputElement
const type = (label: string, text: string) =>
  act(() => {
    const field = labelled(label)
    Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, 'value')!.set!.call(field, text)
    field.dispatchEvent(new Event('input', { bubbles: true }))
  })
const submit = () =>
  act(async () => {
    labelled('Номер компьютера Windows').form!.requestSubmit()
  })
const alerts = () => [...document.querySelectorAll('[role="alert"]')].map(({ textContent }) => textContent)
const byLabel = (label: string) => document.querySelector<HTMLButtonElement>(`[aria-label="${label}"]`)

it('whoever hasn’t taken his code isn’t listed as linked, and a press on him leads to another code', async () => {
  link(BORIS)
  awaitPair({ fingerprint: 'a'.repeat(64) })
  await open()
  expect(document.querySelector('[aria-label="Связанные устройства"]')).toBeNull()
  act(() => byLabel('Связать устройства – Борис')!.click())
  expect(connectToContact).not.toHaveBeenCalled()
  expect(button('Другой код')).toBeDefined()
})

it('a number leads to the contact whose device is linked, and to nobody when there are two', async () => {
  link(BORIS)
  await open()
  type('Номер компьютера Windows', 'Мой номер 222 333-444, 18:30')
  await submit()
  expect(connectToContact).toHaveBeenCalledExactlyOnceWith(BORIS, NUMBER)
  link(VERA)
  await act(async () => notifyLinkPairListeners())
  await submit()
  expect(connectToContact).toHaveBeenCalledOnce()
  expect(alerts()).toEqual(['Этот номер совпал у нескольких контактов. Выберите нужного человека в списке.'])
})

it('an unknown number waits for its owner, and then stands in his form', async () => {
  await open()
  expect(byLabel('Связать устройства – Чужой')).toBeNull()
  type('Номер компьютера Windows', NUMBER)
  await submit()
  expect(alerts()).toEqual(['Выберите владельца компьютера в контактах и свяжите устройства.'])
  act(() => byLabel('Связать устройства – Вера')!.click())
  expect(labelled('Номер устройства контакта').value).toBe(NUMBER)
  type('Номер устройства контакта', enrolledLinkId(ME)!)
  expect(
    [...document.querySelectorAll('button')].find(({ textContent }) => textContent === 'Создать код')?.disabled,
  ).toBe(true)
})

it('a password is sent only when it can be one', async () => {
  link(BORIS)
  await open()
  type('Номер компьютера Windows', NUMBER)
  await act(async () => {
    const section = labelled('Пароль компьютера').closest('details')!
    section.open = true
    section.dispatchEvent(new Event('toggle'))
  })
  type('Пароль компьютера', '12345')
  await submit()
  expect(alerts()).toEqual(['Введите пароль компьютера: от 6 до 12 цифр.'])
  type('Пароль компьютера', ' 123456 ')
  vi.mocked(connectByNumber).mockReturnValueOnce('Нет сети')
  await submit()
  expect(alerts()).toEqual(['Нет сети'])
  await submit()
  expect(connectByNumber).toHaveBeenLastCalledWith(NUMBER, '123456', true)
})

it('a saved password that is wrong by now is asked for', async () => {
  link(BORIS)
  storeLinkCard(ME, { id: NUMBER, jid: BORIS, kind: 'windows', open: true, at: Date.now() })
  await savePeerPin(NUMBER, '123456')
  await open()
  await act(async () => button('По паролю')!.click())
  await vi.waitFor(() => expect(connectByNumber).toHaveBeenCalledOnce())
  expect(labelled('Пароль компьютера · Борис')).toBeUndefined()
  const [, known, , refused] = vi.mocked(connectByNumber).mock.lastCall!
  act(() => refused!())
  expect([known, labelled('Пароль компьютера · Борис')?.value]).toEqual(['123456', ''])
})

it('during a session no second one can begin, by password neither', async () => {
  link(BORIS)
  storeLinkCard(ME, { id: NUMBER, jid: BORIS, kind: 'windows', open: true, at: Date.now() })
  await savePeerPin(NUMBER, '123456')
  await open()
  act(() => byLabel('Устройства и доступ – Борис')!.click())
  const ways = () =>
    [...document.querySelectorAll('button')].filter(
      ({ textContent, ariaLabel }) =>
        ['Подключиться', 'По паролю', 'Обновить сохранённый пароль'].includes(textContent) ||
        ariaLabel === 'Запросить доступ – Борис',
    )
  expect(ways().length).toBeGreaterThan(4)
  act(() => useLinkSession.setState({ phase: 'out', peer: VERA, note: 'Ждём' }))
  expect(ways().filter(({ disabled }) => !disabled)).toEqual([])
  expect(button('Остановить')).toBeDefined()
})

it('people of one name are told apart by their addresses', async () => {
  const twins = [BORIS, VERA].map((jid) => ({ jid, name: 'Саша', subscription: 'both' }))
  useSession.setState({ contacts: [...twins, { jid: 'olga@kavinta.test', name: 'Ольга', subscription: 'both' }] })
  await open()
  const listed = ['Ольга', `Саша (${BORIS})`, `Саша (${VERA})`, 'Саша'].map((name) =>
    Boolean(byLabel(`Связать устройства – ${name}`)),
  )
  expect(listed).toEqual([true, true, true, false])
})
