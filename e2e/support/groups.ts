import { expect, type Page } from '@playwright/test'

export async function typeGroupName(page: Page, name: string): Promise<void> {
  await page.getByRole('button', { name: 'Меню: новый разговор, группа, архив' }).click()
  await page.getByRole('menuitem', { name: 'Создать канал или чат' }).click()
  await page.getByPlaceholder('Название группы').fill(name)
  await page.getByRole('button', { name: 'Создать', exact: true }).click()
}

/** Makes the group, or goes into the one that has the name. */
export async function enterGroup(page: Page, name: string): Promise<void> {
  await typeGroupName(page, name)
  const chat = page.getByRole('region', { name, includeHidden: true }) // it may ask at once who is allowed to read
  const enter = page.getByRole('button', { name: 'Войти', exact: true })
  await expect(enter.or(chat).first()).toBeVisible()
  if (await enter.isVisible()) await enter.click()
  await expect(chat).toBeVisible()
}

/** Lets everybody read who is, or ever comes, in the open group. */
export async function allowWhoeverComes(page: Page): Promise<void> {
  const all = page.getByRole('button', { name: 'Разрешить всем' })
  const newcomers = page.getByRole('button', { name: 'Проверить участников' })
  await page.addLocatorHandler(
    all.or(newcomers).first(),
    async () => {
      // In a pause the question comes by itself, and lies over the button.
      if (!(await all.isVisible())) await newcomers.click({ timeout: 3000 }).catch(() => {})
      await all.click()
    },
    { noWaitAfter: true },
  )
}
