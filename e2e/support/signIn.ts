import { expect, type Page } from '@playwright/test'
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

/** From then on a page that loads anew comes back without a question. */
export async function untilRemembered(page: Page): Promise<void> {
  const stored = () => page.evaluate(() => Object.keys(localStorage).join())
  for (const key of ['tremzorchat-account', 'tremzorchat-omemo:']) await expect.poll(stored).toContain(key)
}

/** From then on nothing more comes of what was written before the page loaded. */
export const caughtUp = (page: Page) => page.waitForEvent('console', (line) => line.text().includes('MAM_CATCHUP_DONE'))

/** The device's keys are published: what is encrypted for it earlier fails, where a text would wait. */
export const keysReady = (page: Page) =>
  page.waitForEvent('console', (line) => line.text().includes('MARKER|OMEMO_READY'))

export async function signInWithKeys(page: Page, person: Person): Promise<void> {
  await Promise.all([keysReady(page), signIn(page, person)])
}
