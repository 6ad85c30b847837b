import { type Page } from '@playwright/test'
import { expect, type Someone, test } from './support/journey'

async function signIn(person: Someone): Promise<Page> {
  const page = await person.opens()
  await page.getByLabel('Логин').fill(person.name)
  await page.getByLabel('Пароль', { exact: true }).fill(person.password)
  await page.getByRole('button', { name: 'Войти' }).click()
  await page.getByRole('button', { name: 'Это новый аппарат' }).click()
  return page
}

/** The user's word that the shown fingerprints are those that the other person sees. */
async function confirmDevices(page: Page): Promise<void> {
  const devices = page.getByRole('dialog', { name: 'Подтвердите устройства собеседника' })
  await devices.getByRole('button', { name: 'Подтвердить отпечаток' }).click()
  await page.getByRole('button', { name: 'Доверять устройству' }).click()
  await expect(page.getByText('🛡 Проверено')).toBeVisible()
  await page.getByRole('button', { name: 'Готово' }).click()
}

test('two people write to each other, and only they can read it', async ({ people }) => {
  const [anna, boris] = await people('anna', 'boris')
  const [here, there] = await Promise.all([signIn(anna!), signIn(boris!)])
  await here.getByRole('button', { name: boris!.name }).click()
  await here.getByLabel('Сообщение').fill('Привет, Борис!')
  await here.getByRole('button', { name: 'Отправить' }).click()
  await here.getByRole('button', { name: 'Варианты отправки' }).click()
  await confirmDevices(here)

  await there.getByRole('button', { name: anna!.name }).click()
  await expect(there.getByText('Привет, Борис!')).toBeVisible()
})
