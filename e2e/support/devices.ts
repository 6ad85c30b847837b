import { expect, type Page } from '@playwright/test'

/** The user's word that the shown fingerprints are those that the other person sees. */
export async function confirmDevices(page: Page): Promise<void> {
  const devices = page.getByRole('dialog', { name: 'Подтвердите устройства собеседника' })
  await devices.getByRole('button', { name: 'Подтвердить отпечаток' }).click()
  await page.getByRole('button', { name: 'Доверять устройству' }).click()
  await expect(page.getByText('🛡 Проверено')).toBeVisible()
  await page.getByRole('button', { name: 'Готово' }).click()
}
