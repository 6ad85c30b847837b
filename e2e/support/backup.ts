import { readFileSync } from 'node:fs'
import { expect, type Page } from '@playwright/test'

const PASSWORD = 'пароль-бэкапа'

/** In the settings of encryption: saves the keys, texts and notes of this device. */
export async function saveBackup(page: Page) {
  await page.getByRole('button', { name: 'Сохранить переезд' }).click()
  await page.getByPlaceholder('пароль бэкапа (от 8 символов)').fill(PASSWORD)
  await page.getByPlaceholder('ещё раз').fill(PASSWORD)
  await page.evaluate(() => {
    Reflect.deleteProperty(window, 'showSaveFilePicker') // nobody can answer it here
    if (window.tremzorchat) Reflect.deleteProperty(window.tremzorchat, 'saveFile') // the desktop's page downloads it too
  })
  const saving = page.waitForEvent('download')
  await page.getByRole('button', { name: 'Сохранить файл' }).click()
  const download = await saving
  const name = download.suggestedFilename()
  expect(name).toMatch(/^tremzorchat-anna-.*\.tcbak$/)
  return { name, mimeType: '', buffer: readFileSync(await download.path()) }
}

/** In the form that "Восстановить из файла" opens. */
export async function chooseBackup(
  page: Page,
  file: Awaited<ReturnType<typeof saveBackup>>,
  password = PASSWORD,
): Promise<void> {
  await page.getByPlaceholder('пароль бэкапа (от 8 символов)').fill(password)
  const chooser = page.waitForEvent('filechooser')
  await page.getByRole('button', { name: 'Выбрать файл' }).click()
  await (await chooser).setFiles(file)
}
