import type { Locator, Page } from '@playwright/test'

/** The row whose own words these are; a quote of them doesn't count. */
export const message = (page: Page, text: string): Locator =>
  page.locator('[data-msg-id]').filter({ has: page.locator('.msg-text', { hasText: text }) })

/** Chooses from the menu of a message. */
export async function choose(page: Page, text: string, action: string): Promise<void> {
  await message(page, text).locator('.msg-text').click({ button: 'right' })
  await page.getByRole('menuitem', { name: action, exact: true }).click()
}
