import type { Page } from '@playwright/test'
import { confirmDevices } from './support/devices'
import { expect, type Someone, test } from './support/journey'
import { react } from './support/reactions'
import { signInWithKeys } from './support/signIn'

const AHEAD_MS = 3_600_000

/** The program as it runs where somebody set the clock an hour fast. */
async function opensAnHourAhead(person: Someone): Promise<Page> {
  const page = await person.opens()
  await page.context().addInitScript((ahead) => {
    const now = Date.now
    Date.now = () => now() + ahead
    globalThis.Date = new Proxy(Date, {
      construct: (Right, args, Made) => Reflect.construct(Right, args.length ? args : [Right.now()], Made) as Date,
    })
  }, AHEAD_MS)
  await page.reload()
  return page
}

const row = (page: Page, { name }: Someone) => page.locator('.chat-row', { has: page.getByText(name, { exact: true }) })
const message = (page: Page, text: string) => page.locator('[data-msg-id]', { hasText: text })

async function write(page: Page, text: string, reader: Page): Promise<void> {
  await page.getByLabel('Сообщение', { exact: true }).fill(text)
  await page.getByLabel('Сообщение', { exact: true }).press('Enter')
  await expect(message(reader, text)).toBeVisible()
}

test('a clock that is an hour fast hides no news, in no chat', async ({ people }) => {
  const [anna, boris] = await people('anna', 'boris')
  const [here, there] = [await opensAnHourAhead(anna), await boris.opens()]
  await Promise.all([signInWithKeys(here, anna), signInWithKeys(there, boris)])
  await row(here, boris).click()
  await row(there, anna).click()
  await here.getByLabel('Сообщение', { exact: true }).fill('Спешу')
  await here.getByLabel('Сообщение', { exact: true }).press('Enter')
  await confirmDevices(here)
  await there.getByLabel('Сообщение', { exact: true }).fill('Не спеши')
  await there.getByLabel('Сообщение', { exact: true }).press('Enter')
  await confirmDevices(there)
  await expect(message(here, 'Не спеши')).toBeVisible()
  await write(here, 'Ладно', there)

  await react(message(here, 'Не спеши'))
  await expect(message(there, 'Не спеши')).toContainText('🪐')
  await react(message(there, 'Спешу'))
  await expect(message(here, 'Спешу')).toContainText('🪐')

  const address = here.url().split('#')[0]!
  const away = async (text: string) => {
    await here.goto('about:blank')
    await there.getByLabel('Сообщение', { exact: true }).fill(text)
    await there.getByLabel('Сообщение', { exact: true }).press('Enter')
    await expect(message(there, text).getByRole('img', { name: 'На сервере' })).toBeVisible()
    await here.goto(address)
  }
  await away('Пока тебя нет')
  await expect(row(here, boris).getByLabel('непрочитанных: 1')).toBeVisible()
  await row(here, boris).click({ button: 'right' })
  await here.getByRole('menuitem', { name: 'Удалить чат (у меня)', exact: true }).click()
  await here.getByRole('dialog', { name: 'Удалить чат' }).getByRole('button', { name: 'Удалить' }).click()
  await expect(row(here, boris)).toBeHidden()
  await away('Срочно позвони')
  await expect(row(here, boris)).toContainText('Срочно позвони')
})
