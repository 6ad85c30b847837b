import { expect, type Page } from '@playwright/test'

/** Whoever types the name of a group that exists is in it. */
export async function enterGroup(page: Page, name: string): Promise<void> {
  await page.getByRole('button', { name: 'Меню: новый разговор, группа, архив' }).click()
  await page.getByRole('menuitem', { name: 'Создать канал или чат' }).click()
  await page.getByPlaceholder('Название группы').fill(name)
  await page.getByRole('button', { name: 'Создать', exact: true }).click()
  await expect(page.getByRole('region', { name })).toBeVisible()
}

/** Lets everybody read who is, or ever comes, in the open group. */
export async function allowWhoeverComes(page: Page): Promise<void> {
  const all = page.getByRole('button', { name: 'Разрешить всем' })
  const newcomers = page.getByRole('button', { name: 'Проверить участников' })
  await page.addLocatorHandler(
    all.or(newcomers).first(),
    async () => {
      if (!(await all.isVisible())) await newcomers.click()
      await all.click()
    },
    { noWaitAfter: true },
  )
}
