import type { Page } from '@playwright/test'
import type { Person } from '../../space/server'

export async function enterAccount(page: Page, { name, password }: Person): Promise<void> {
  await page.getByLabel('Логин').fill(name)
  await page.getByLabel('Пароль', { exact: true }).fill(password)
  await page.getByRole('button', { name: 'Войти', exact: true }).click()
}

/** Signs in on a device that this account hasn't used before. */
export async function signIn(page: Page, person: Person): Promise<void> {
  await enterAccount(page, person)
  await page.getByRole('button', { name: 'Это новый аппарат' }).click()
}
