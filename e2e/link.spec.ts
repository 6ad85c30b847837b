import type { Page } from '@playwright/test'
import { expect, test } from './support/journey'
import { signIn, untilRemembered } from './support/signIn'

const button = (page: Page, name: string | RegExp) => page.getByRole('button', { name })
const ownNumber = async (page: Page) => {
  const number = page.getByLabel('Это устройство').locator('strong')
  await expect(number).toHaveText(/^\d{3} \d{3} \d{3}$/)
  return number.innerText()
}

test('someone is linked by a picture of the code, asks, sees, controls, and is stopped', async ({ people }) => {
  test.slow()
  const [anna, boris] = await people('anna', 'boris')
  const phone = await anna.opens({ viewport: { width: 390, height: 844 }, hasTouch: true })
  const { page: computer, shell } = await boris.opensDesktop({ viewport: { width: 1280, height: 800 } })
  await Promise.all([signIn(phone, anna), signIn(computer, boris)])

  await button(computer, 'Линк').click()
  const openLink = async () => {
    await button(phone, 'Сервисы').click()
    await button(phone, /^Линк/).click()
  }
  await openLink()
  const [hers, his] = [await ownNumber(phone), await ownNumber(computer)]
  await expect(computer.getByText(/^\d{8}$/)).toBeVisible()
  const password = await computer.getByText(/^\d{8}$/).innerText()
  const stored = await computer.evaluate(() => JSON.stringify(localStorage))
  expect(stored).toContain('pbkdf2$150000$')
  expect(stored + shell.calls.filter(({ member }) => member === 'logWrite').map(({ args }) => args[0])).not.toContain(
    password,
  )

  // Two devices become a pair by one code, which a screenshot carries.
  await button(computer, `Связать устройства – ${anna.name}`).click()
  await computer.getByLabel('Номер устройства контакта').fill(hers)
  await button(computer, 'Создать код').click()
  // Its own bytes: a screenshot may come before the picture is painted.
  const shown = await computer.getByRole('img', { name: 'QR-код связи устройств' }).getAttribute('src')
  const picture = Buffer.from(shown!.split(',')[1]!, 'base64')
  await button(computer, 'Готово').click()
  await phone.getByRole('tab', { name: /^Контакты/ }).click()
  await button(phone, `Связать устройства – ${boris.name}`).click()
  const chooser = phone.waitForEvent('filechooser')
  await button(phone, 'QR-код с изображения').click()
  await (await chooser).setFiles({ name: 'code.png', mimeType: 'image/png', buffer: picture })
  await expect(phone.getByLabel('Код, полученный от контакта')).toHaveValue(/^tre-link-1\./)
  await button(phone, 'Принять код').click()
  await expect(phone.getByText(`Связано · ${his}`)).toBeVisible()

  // She asks while his window is away.
  await button(computer, 'В трей').last().click()
  await button(phone, 'Запросить доступ').click()
  const notices = () => shell.calls.filter(({ member }) => member === 'notifyShow').map(({ args }) => args[0])
  await expect.poll(notices).toContainEqual(expect.objectContaining({ title: 'Запрос поддержки' }))
  await computer.mouse.click(300, 300) // brings the window back
  await button(computer, 'Разрешить просмотр').click()
  await expect(computer.getByRole('heading', { name: 'Выберите экран для показа' })).toBeVisible()
  await expect(phone.getByText('Ждём, пока на компьютере выберут монитор.')).toBeVisible()

  await button(computer, /^Монитор 2/).click()
  const width = () => phone.locator('video').evaluate((video) => (video as HTMLVideoElement).videoWidth)
  await expect.poll(width).toBeGreaterThan(0)
  await button(computer, 'Разрешить управление').click()
  await expect(computer.getByText('Управление включено', { exact: true })).toBeVisible()
  await expect(button(phone, 'ПКМ')).toBeEnabled() // she is told a moment later
  await phone.waitForTimeout(600) // what has just come up takes no press
  await phone.touchscreen.tap(195, 420)
  const inputs = () => shell.calls.filter(({ member }) => member === 'linkInput').length
  await expect.poll(inputs).toBeGreaterThan(0)
  await button(phone, 'Клавиши').click()
  await expect(phone.getByPlaceholder('Введите текст для компьютера…')).toBeFocused()
  const before = inputs()
  await phone.touchscreen.tap(195, 300)
  await expect.poll(inputs).toBeGreaterThan(before)
  await expect(phone.getByPlaceholder('Введите текст для компьютера…')).toBeFocused() // a phone's keyboard stays

  // Nothing keeps the owner from stopping her.
  await button(computer, 'Журнал ошибок').click()
  await expect(computer.getByRole('dialog', { name: 'Журнал ошибок' })).toBeVisible()
  await button(computer, 'Остановить').click()
  await expect(phone.locator('video')).toHaveCount(0)
  await expect(button(phone, 'Завершить сеанс')).toHaveCount(0)
  const armings = () => shell.calls.filter(({ member }) => member === 'linkArm').map(({ args }) => args[0])
  await expect.poll(() => armings().at(-1)).toBe(false)
  await computer.keyboard.press('Escape')

  // Nobody has to sit there for whoever knows the password.
  await computer.getByRole('switch', { name: /^Доступ без подтверждения/ }).check()
  await phone.getByRole('tab', { name: /^Подключить/ }).click()
  const form = phone.locator('form', { hasText: 'Войти по паролю' })
  const enter = async (typed: string) => {
    await form.getByLabel('Номер компьютера Windows').fill(his)
    const field = form.getByLabel('Пароль компьютера', { exact: true })
    if (!(await field.isVisible())) await form.getByText('Войти по паролю').click()
    await field.fill(typed)
    await form.getByRole('button', { name: 'Подключиться' }).click()
  }
  await enter(password)
  await expect.poll(width).toBeGreaterThan(0)
  await expect(computer.getByText('Управление включено', { exact: true })).toBeVisible()
  await button(phone, 'Завершить сеанс').click()
  await expect(button(computer, 'Остановить')).toHaveCount(0)

  // Who guesses is held up, by his own program and by the computer.
  const status = phone.getByRole('status')
  const reload = async () => {
    await phone.reload()
    await openLink()
  }
  const guess = async () => {
    await enter('000000')
    await expect(status.filter({ hasText: 'PIN не подошёл.' })).toBeVisible()
  }
  await untilRemembered(phone)
  await guess()
  await enter('000000')
  await expect(status.filter({ hasText: 'Слишком часто. Подождите минуту' })).toBeVisible()
  await reload()
  for (let at = 0; at < 3; at++) await guess()
  await reload()
  await guess()
  await expect(computer.getByText('5 раз ввёл неверный PIN. Вход закрыт на 30 с.')).toBeVisible()
  await enter(password)
  await expect(status.filter({ hasText: 'Слишком много неверных PIN. Попробуйте позже.' })).toBeVisible()

  // Nor for whom he opened one monitor to.
  await computer.getByText('Доверенный доступ к этому компьютеру').click()
  await computer.getByLabel('Помощник', { exact: true }).selectOption({ index: 1 })
  await computer.getByLabel('Монитор', { exact: true }).selectOption('Монитор 2')
  await computer.getByLabel('Разрешаю этому помощнику входить без подтверждения').check()
  await button(computer, 'Выдать доступ').click()
  await expect(computer.getByText(/^Доступ выдан до /)).toBeVisible()
  const enterTrusted = async () => {
    await phone.getByRole('tab', { name: 'Доступ' }).click()
    await phone.getByLabel('Владелец компьютера').selectOption(boris.name)
    await button(phone, 'Подключиться').click()
    await expect.poll(width).toBeGreaterThan(0)
  }
  await enterTrusted()
  await reload()
  await expect(button(computer, 'Остановить')).toHaveCount(0) // nobody waits for a page that is gone
  await enterTrusted()
  await expect(phone.getByText('Доверенный просмотр').first()).toBeVisible()
  await expect(computer.getByText(`Доверенный сеанс · ${anna.name}`)).toBeVisible()
  await button(computer, 'Остановить').click()
  await expect(phone.locator('video')).toHaveCount(0)

  // Once stopped she must ask, and without the link she can't even do that.
  await button(phone, 'Подключиться').click()
  await expect(button(computer, 'Разрешить просмотр')).toBeVisible()
  await button(computer, 'Закрыть ему доступ').click()
  await expect(computer.getByText(/^Доступ закрыт/)).toBeVisible()
  await expect(button(computer, 'Разрешить просмотр')).toHaveCount(0)
})
