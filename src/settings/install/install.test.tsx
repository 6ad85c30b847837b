import { act } from 'react'
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { clearToasts, toastRoot } from '@/core/notify/toast'
import { button, mount } from '@/look/testing/mount'
import { InstallBanner } from '@/settings/install/InstallBanner'
import { holdInstallOffer } from '@/settings/install/installOffer'

const IPHONE = 'Mozilla/5.0 (iPhone; CPU iPhone OS 17_0 like Mac OS X) AppleWebKit/605 Version/17.0 Safari/604.1'
const text = () => document.body.textContent
const press = (name: string) => act(async () => button(name)!.click())
let close = () => {}

function onDevice(userAgent: string, more: Record<string, unknown> = {}): void {
  vi.stubGlobal('__WEB_SHELL__', true)
  for (const [name, value] of Object.entries({ userAgent, standalone: false, maxTouchPoints: 0, ...more }))
    Object.defineProperty(navigator, name, { value, configurable: true })
}
function openBeforeOffer(): void {
  const phone = (query: string) => ({ matches: !query.includes('standalone') }) as MediaQueryList
  vi.spyOn(window, 'matchMedia').mockImplementation(phone)
  onTestFinished(() => void vi.restoreAllMocks())
  holdInstallOffer()
  open()
}
function offerInstall() {
  const prompt = vi.fn(() => Promise.resolve())
  const userChoice = Promise.resolve({ outcome: 'accepted' })
  const offer = Object.assign(new Event('beforeinstallprompt', { cancelable: true }), { prompt, userChoice })
  act(() => void window.dispatchEvent(offer))
  return { offer, prompt }
}
const open = () => (close = mount(<InstallBanner atLogin={false} />))

beforeEach(() => localStorage.clear())
afterEach(() => {
  close()
  close = () => {}
  clearToasts()
  vi.unstubAllGlobals()
  for (const name of ['userAgent', 'standalone', 'maxTouchPoints', 'permissions'])
    Reflect.deleteProperty(navigator, name)
})

test('an iPhone is led to the home screen step by step, and then left alone', async () => {
  onDevice(IPHONE)
  open()
  await press('Показать, куда нажимать')
  expect(text()).toContain('Шаг 1 из 4')
  for (let step = 0; step < 3; step++) await press('Дальше')
  await press('Готово, ярлык есть')
  close()
  open()
  expect(text()).not.toContain('iPhone')
})

test('"later" hides the invitation for two days', async () => {
  onDevice('Mozilla/5.0 (Macintosh; Intel Mac OS X 10_15)', { maxTouchPoints: 5 })
  open()
  const now = Date.now()
  await press('Позже')
  const until = Number(localStorage.getItem('tc_install_hidden_until'))
  expect(until - now).toBeGreaterThanOrEqual(172_800_000)
  expect(until - now).toBeLessThan(172_810_000)
  close()
  open()
  expect(text()).toBe('')
})

test.each([
  ['another app has one step', `${IPHONE} Instagram`, {}, 'Отсюда ярлык не ставится'],
  ['a page that runs from its icon asks for notifications', IPHONE, { standalone: true }, 'Разрешите уведомления'],
])('%s', (_, userAgent, more, words) => {
  vi.stubGlobal('Notification', { permission: 'default' })
  onDevice(userAgent, more)
  open()
  expect(text()).toContain(words)
})

test.each([
  ['an iPhone', IPHONE, {}],
  ['an iPhone whose page runs from its icon', IPHONE, { standalone: true }],
  ['another phone', 'Mozilla/5.0 (Linux; Android 15) Chrome/150 Mobile', { maxTouchPoints: 5 }],
])('where the server sends no pushes, nothing is promised to %s', async (_, userAgent, more) => {
  vi.stubGlobal('Notification', { permission: 'default', requestPermission: () => Promise.resolve('granted') })
  onDevice(userAgent, more)
  if (userAgent === IPHONE) open()
  else {
    openBeforeOffer()
    offerInstall()
  }
  expect(text()).toContain('видны, пока программа открыта')
  expect(text()).not.toMatch(/как в приложении|не покажет|не придут/)
  if (button('Установить')) return press('Установить')
  if (!button('Разрешить')) return
  await press('Разрешить')
  expect(toastRoot().textContent).toContain('видны, пока программа открыта')
})

test('a computer gets no invitation', () => {
  onDevice('Mozilla/5.0 (Macintosh; Intel Mac OS X 10_15)')
  open()
  expect(text()).toBe('')
})

test('what the browser offers waits for a press, and another phone is invited to it', async () => {
  onDevice('Mozilla/5.0 (Linux; Android 15) Chrome/150 Mobile', { maxTouchPoints: 5 })
  openBeforeOffer()
  expect(text()).toBe('')
  const { offer, prompt } = offerInstall()
  expect(offer.defaultPrevented).toBe(true)
  await press('Установить')
  expect(prompt).toHaveBeenCalledOnce()
  expect(text()).toBe('')
})

test('the question goes once it was answered, even if the answer went to somebody else', async () => {
  const notification = { permission: 'default', requestPermission: () => Promise.resolve('default') }
  vi.stubGlobal('Notification', notification)
  const status = new EventTarget()
  onDevice(IPHONE, { standalone: true, permissions: { query: () => Promise.resolve(status) } })
  open()
  await press('Разрешить')
  expect(text()).toContain('Разрешите уведомления')
  notification.permission = 'granted'
  act(() => void status.dispatchEvent(new Event('change')))
  expect(text()).toBe('')
})
