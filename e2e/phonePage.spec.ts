import { card } from './support/callPage'
import { confirmDevices } from './support/devices'
import { expect, test } from './support/journey'
import { signInWithKeys } from './support/signIn'

test.use({ wholeBrowser: true }) // the quicker one shows no notices

test('a phone’s browser shows texts and calls through the page’s worker', async ({ people }) => {
  const [anna, boris] = await people('anna', 'boris')
  const phone = await anna.opens({
    viewport: { width: 390, height: 844 },
    serviceWorkers: 'allow',
    permissions: ['notifications'],
  })
  await phone.evaluate(() => {
    document.hasFocus = () => false
    class PhoneNotification {
      static readonly permission = 'granted'
      constructor() {
        throw new TypeError('Illegal constructor')
      }
    }
    Object.assign(window, { Notification: PhoneNotification })
  })
  const there = await boris.opens()
  await Promise.all([signInWithKeys(phone, anna), signInWithKeys(there, boris)])
  const notices = () =>
    phone.evaluate(async () => {
      const registration = await navigator.serviceWorker.ready
      return (await registration.getNotifications()).map(({ title, body }) => `${title}: ${body}`).toSorted()
    })
  /** Chromium forgets a notice when somebody asks for all of them while it comes. */
  const shown = () => phone.waitForEvent('console', (line) => line.text().includes('desktop notification shown'))

  await there.getByRole('button', { name: anna.name }).first().click()
  await there.getByLabel('Сообщение', { exact: true }).fill('Ты где?')
  await there.getByRole('button', { name: 'Отправить', exact: true }).click()
  await Promise.all([shown(), confirmDevices(there)])
  const text = `${boris.name}: Ты где?`
  await expect.poll(notices).toEqual([text])

  await Promise.all([shown(), there.getByRole('button', { name: 'Позвонить' }).click()])
  await expect.poll(notices).toEqual([text, `Входящий звонок: ${boris.name}`])
  await Promise.all([shown(), card(there).getByRole('button', { name: 'Положить трубку' }).click()])
  await expect.poll(notices).toEqual([`${text}\n📞 Пропущенный звонок`])

  // As a press does, which also brings the page to the front.
  const look = (looks: boolean) =>
    phone.evaluate((is) => {
      document.hasFocus = () => is
      if (is) window.dispatchEvent(new Event('focus'))
    }, looks)
  await look(true)
  await phone
    .context()
    .serviceWorkers()[0]!
    .evaluate(async () => {
      const worker = globalThis as unknown as { registration: ServiceWorkerRegistration } & EventTarget
      const [notification] = await worker.registration.getNotifications()
      const NotificationEvent = Reflect.get(worker, 'NotificationEvent') as new (...args: unknown[]) => Event
      worker.dispatchEvent(new NotificationEvent('notificationclick', { notification }))
    })
  await expect(phone.getByRole('region', { name: boris.name })).toContainText('Ты где?')
  await expect(there.getByRole('img', { name: 'Прочитано' })).toBeVisible()
  await expect.poll(notices).toEqual([])
  await look(false)

  // The browser ends the page while it rings.
  await Promise.all([shown(), there.getByRole('button', { name: 'Позвонить' }).click()])
  await expect.poll(notices).toEqual([`Входящий звонок: ${boris.name}`])
  const address = phone.url()
  await phone.goto('about:blank')
  await card(there).getByRole('button', { name: 'Положить трубку' }).click()
  await phone.goto(address)
  await expect.poll(notices).toEqual([])
})
