import type { Locator } from '@playwright/test'

/** With the mouse: a press on the text offers the usual reactions. */
export async function react(message: Locator): Promise<void> {
  await message.locator('.msg-text').click()
  await message.getByRole('button', { name: '🪐', exact: true }).click()
}
