import type { Page } from '@playwright/test'
import { confirmDevices } from './support/devices'
import { expect, type Someone, test } from './support/journey'
import { mortalBrowser, recordsOnDisk } from './support/mortalBrowser'
import { choose, message } from './support/messages'
import { react } from './support/reactions'
import { keysReady, signIn, untilRemembered } from './support/signIn'
import { vouchForOwnDevices } from './support/trust'

/** Signs in and answers the id of the new device. */
async function signInAs(page: Page, person: Someone): Promise<string> {
  const ready = keysReady(page)
  await signIn(page, person)
  return /"deviceId":(\d+)/.exec((await ready).text())![1]!
}

async function write(page: Page, to: string, text: string): Promise<void> {
  await page.getByRole('button', { name: to }).click()
  await page.getByLabel('Сообщение', { exact: true }).fill(text)
  await page.getByRole('button', { name: 'Отправить', exact: true }).click()
}

/** Refuses a new device in the open list, and says so once more. */
async function refuse(page: Page, deviceId: string): Promise<void> {
  const device = page.getByRole('dialog').getByRole('listitem').filter({ hasText: deviceId })
  await device.getByRole('button', { name: 'Не доверять' }).click()
  await page.getByRole('dialog', { name: 'Подтверждение' }).getByRole('button', { name: 'Не доверять' }).click()
}

test('a phone that is refused gets nothing more and passes for nobody; the other one is still written to', async ({
  people,
}) => {
  const [anna, boris] = await people('anna', 'boris')
  const [here, phone, stolen] = await Promise.all([anna.opens(), boris.opens(), boris.opens()])
  await signIn(here, anna)
  const phoneId = await signInAs(phone, boris)
  const stolenId = await signInAs(stolen, boris)
  const notice = stolen.getByRole('alert').filter({ hasText: 'Вы вошли ещё на одном устройстве. Всего их теперь 2' })
  await notice.getByRole('button', { name: 'Закрыть уведомление' }).click()

  await write(here, boris.name, 'Только на настоящий')
  const device = (id: string) => here.getByRole('dialog').getByRole('listitem').filter({ hasText: id })
  await refuse(here, stolenId)
  await expect(device(stolenId)).toContainText('Не доверено')
  await device(phoneId).getByRole('button', { name: 'Подтвердить отпечаток' }).click()
  await here.getByRole('button', { name: 'Доверять устройству' }).click()
  await expect(device(phoneId)).toContainText('Проверено')
  await here.getByRole('button', { name: 'Готово' }).click()
  await phone.getByRole('button', { name: anna.name }).click()
  await expect(phone.getByRole('region', { name: anna.name }).getByText('Только на настоящий')).toBeVisible()

  await write(stolen, anna.name, 'Привет, это Боря')
  await confirmDevices(stolen)
  const said = here.locator('.msg', { hasText: 'Привет, это Боря' })
  await expect(said.getByText('Недоверенное устройство · возможна подмена')).toBeVisible()
  await expect(here.locator('.chat-row', { hasText: boris.name })).toContainText('Недоверенное устройство')
  await expect(stolen.getByText('Только на настоящий')).toHaveCount(0)
})

test('two devices of one person are in step until he takes one off his list, which is online and comes back', async ({
  people,
}) => {
  const [anna, boris] = await people('anna', 'boris')
  const [here, computer, phone] = await Promise.all([anna.opens(), boris.opens(), boris.opens()])
  await signIn(here, anna)
  await signInAs(computer, boris)
  const phoneId = await signInAs(phone, boris)
  const settings = computer.getByRole('dialog', { name: 'Параметры' })
  const device = settings.getByRole('listitem').filter({ hasText: phoneId })
  await computer.getByRole('button', { name: anna.name }).click()
  await computer.getByRole('button', { name: 'Настройки шифрования' }).click()
  await device.getByRole('button', { name: 'Проверить', exact: true }).click()
  await computer.getByRole('button', { name: 'Отпечатки совпадают' }).click()
  await expect(device).toContainText('Проверено')
  await settings.getByRole('button', { name: 'Закрыть' }).click()

  const said = (page: Page, text: string) =>
    page.locator('.msg').filter({ has: page.locator('.msg-text', { hasText: text }) })
  await write(phone, anna.name, 'С телефона')
  await confirmDevices(phone)
  await react(said(phone, 'С телефона'))
  await expect(said(computer, 'С телефона')).toContainText('🪐')

  await computer.getByRole('button', { name: 'Настройки шифрования' }).click()
  await device.getByRole('button', { name: 'Убрать из списка на сервере' }).click()
  await computer.getByRole('button', { name: 'Убрать устройство' }).click()
  await expect(device).toContainText('Не доверено')
  await settings.getByRole('button', { name: 'Закрыть' }).click()
  await write(phone, anna.name, 'Это пишет вор')
  await expect(said(computer, 'Это пишет вор')).toContainText('Недоверенное устройство · возможна подмена')
  await expect(said(computer, 'С телефона')).not.toContainText('Недоверенное устройство')
})

test('what a thief says and changes in a friend’s name counts for nothing once he is refused', async ({ people }) => {
  test.slow()
  const [anna, boris] = await people('anna', 'boris')
  const [here, phone] = await Promise.all([anna.opens(), boris.opens()])
  await Promise.all([signIn(here, anna), signIn(phone, boris)])
  await write(here, boris.name, 'Когда встреча?')
  await confirmDevices(here)
  await phone.getByRole('button', { name: anna.name }).click()
  await expect(message(phone, 'Когда встреча?')).toBeVisible()
  const stolen = await boris.opens()
  const stolenId = await signInAs(stolen, boris)
  await stolen.getByRole('button', { name: 'Закрыть уведомление' }).click()
  await vouchForOwnDevices(phone, [stolenId]) // he took the phone in his hands
  await write(phone, anna.name, 'Встреча в пять')
  await confirmDevices(phone)
  await expect(message(here, 'Встреча в пять')).toBeVisible()

  await write(stolen, anna.name, 'Одолжи денег')
  await confirmDevices(stolen)
  await choose(stolen, 'Встреча в пять', 'Редактировать')
  const prompt = stolen.getByRole('dialog', { name: 'Изменить сообщение' })
  await prompt.getByRole('textbox').fill('Встречи не будет')
  await prompt.getByRole('button', { name: 'Сохранить' }).click()
  const closed = here.getByRole('log').getByRole('article').filter({ hasText: '🔒' })
  await expect(closed).toHaveCount(2)

  await here.getByRole('button', { name: 'Ещё', exact: true }).last().click()
  await here.getByRole('menuitem', { name: 'Устройства OMEMO…' }).click()
  await refuse(here, stolenId)
  await here.getByRole('button', { name: 'Готово' }).click()
  for (let start = 0; start < 3; start++) {
    await expect(message(here, 'Одолжи денег')).toContainText('Недоверенное устройство · возможна подмена')
    await expect(message(here, 'Встреча в пять')).toBeVisible()
    await expect(closed).toHaveCount(0)
    await expect(message(here, 'Встречи не будет')).toHaveCount(0)
    await here.reload()
    await here.getByRole('button', { name: boris.name }).click()
  }
})

test('a refusal outlives the death of the browser in the same minute', async ({
  people,
  launchOptions,
  pageAddress,
}) => {
  test.slow() // three starts of a browser
  const [anna, boris] = await people('anna', 'boris')
  const [phone, stolen] = await Promise.all([boris.opens(), boris.opens()])
  const phoneId = await signInAs(phone, boris)
  const stolenId = await signInAs(stolen, boris)
  const browser = mortalBrowser(launchOptions, pageAddress)
  const first = await browser.starts()
  await signIn(first.page, anna)
  await untilRemembered(first.page)
  await first.context.close() // now the login is on the disk

  const { context, page } = await browser.starts()
  const device = (id: string) => page.getByRole('dialog').getByRole('listitem').filter({ hasText: id })
  await write(page, boris.name, 'Только на настоящий')
  await device(stolenId).getByRole('button', { name: 'Не доверять' }).click()
  await device(phoneId).getByRole('button', { name: 'Подтвердить отпечаток' }).click()
  await page.getByRole('button', { name: 'Доверять устройству' }).click()
  await expect(device(phoneId)).toContainText('Проверено')
  await phone.getByRole('button', { name: anna.name }).click()
  const chat = phone.getByRole('region', { name: anna.name })
  await expect(chat.getByText('Только на настоящий')).toBeVisible()
  await expect.poll(() => recordsOnDisk(page)).toContain('verified')
  await browser.dies(context)

  const again = await browser.starts()
  await write(again.page, boris.name, 'После гибели')
  await expect(chat.getByText('После гибели')).toBeVisible()
  await again.page.getByRole('button', { name: 'Ещё', exact: true }).last().click()
  await again.page.getByRole('menuitem', { name: 'Устройства OMEMO…' }).click()
  const there = again.page.getByRole('dialog', { name: 'Устройства OMEMO' }).getByRole('listitem')
  await expect(there.filter({ hasText: stolenId })).toContainText('Не доверено')
  await expect(there.filter({ hasText: phoneId })).toContainText('Проверено')
  await expect(stolen.getByText('После гибели')).toHaveCount(0)
  await browser.ends(again.context)
})
