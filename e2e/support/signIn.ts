import type { Page } from '@playwright/test'
import type { Person } from '../../space/server'

/** Signs in on a device that this account hasn't used before. */
export async function signIn(page: Page, { name, password }: Person): Promise<void> {
  await page.getByLabel('Логин').fill(name)
  await page.getByLabel('Пароль', { exact: true }).fill(password)
  await page.getByRole('button', { name: 'Войти', exact: true }).click()
  await page.getByRole('button', { name: 'Это новый аппарат' }).click()
}
