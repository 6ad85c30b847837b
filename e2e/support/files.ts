import { readFileSync } from 'node:fs'
import type { Page } from '@playwright/test'

/** Puts a file into the composer of the open chat. */
export const pick = (page: Page, name: string, buffer: Buffer, mimeType = 'application/pdf'): Promise<void> =>
  page.locator('input[type=file]').setInputFiles({ name, mimeType, buffer })

/** Sends a file to the open chat. */
export async function attach(...picked: Parameters<typeof pick>): Promise<void> {
  await pick(...picked)
  await picked[0].getByRole('button', { name: 'Отправить', exact: true }).click()
}

/** Saves the file of that name in the open chat, as the browser downloads it. */
export async function savedAttachment(page: Page, name: string): Promise<{ name: string; bytes: Buffer }> {
  await page.evaluate(() => Reflect.deleteProperty(window, 'showSaveFilePicker')) // nobody can answer it here
  const download = page.waitForEvent('download')
  await page.getByTitle('Скачать вложение').filter({ hasText: name }).click()
  const saved = await download
  return { name: saved.suggestedFilename(), bytes: readFileSync(await saved.path()) }
}
