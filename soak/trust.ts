/*
 * Clicks through the app's dialogs to confirm the keys of a contact's devices or of one's own
 * other devices. Both functions wait for the list, confirm the first open entry until none is
 * left, and close the dialog.
 */
import type { Page } from '@playwright/test'

/** In the open chat: the user's word on every device of that person. */
export async function vouchForContact(page: Page): Promise<void> {
  await page.getByRole('button', { name: 'Ещё', exact: true }).last().click()
  await page.getByRole('menuitem', { name: 'Устройства OMEMO…' }).click()
  const dialog = page.getByRole('dialog', { name: 'Устройства OMEMO' })
  // `count` doesn't wait, so before the list is drawn it would answer 0 and nothing would be
  // confirmed.
  await dialog.getByText('🛡').first().waitFor()
  const confirm = dialog.getByRole('button', { name: 'Подтвердить отпечаток' })
  for (let left = await confirm.count(); left > 0; left--) {
    await confirm.first().click()
    await page.getByRole('button', { name: 'Доверять устройству' }).click()
    await page.getByRole('button', { name: 'Доверять устройству' }).waitFor({ state: 'detached' })
    // A confirmed entry loses its button. With 3 left, this waits until 2 remain; otherwise
    // `first` could hit the same entry again.
    while ((await confirm.count()) >= left) await page.waitForTimeout(50)
  }
  await dialog.getByRole('button', { name: 'Готово' }).click()
}

/** The same for the other devices of one's own account. */
export async function vouchForOwnDevices(page: Page): Promise<void> {
  await page.getByRole('button', { name: 'Настройки шифрования' }).click()
  const dialog = page.getByRole('dialog', { name: 'Настройки' })
  const check = dialog.getByRole('button', { name: 'Проверить', exact: true })
  await dialog.getByTitle('Доверять / проверить').first().waitFor() // a new device trusts those that were there
  for (let left = await check.count(); left > 0; left--) {
    await check.first().click()
    await page.getByRole('button', { name: 'Отпечатки совпадают' }).click()
    // As above, the next click has to wait until the checked device has left the count.
    while ((await check.count()) >= left) await page.waitForTimeout(50)
  }
  await dialog.getByRole('button', { name: 'Закрыть' }).click()
}
