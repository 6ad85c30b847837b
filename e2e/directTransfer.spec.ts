import { readFileSync } from 'node:fs'
import { expect, test } from './support/journey'
import { signInWithKeys } from './support/signIn'

test('a file goes directly to the other device, once the person there takes it', async ({ people }) => {
  const [anna, boris] = await people('anna', 'boris')
  const [here, there] = await Promise.all([anna.opens(), boris.opens()])
  // Nobody would answer the browser's save dialog: without it, files go to the downloads.
  await there.addInitScript(() => Reflect.deleteProperty(window, 'showSaveFilePicker'))
  await there.reload()
  await Promise.all([signInWithKeys(here, anna), signInWithKeys(there, boris)])
  await here.getByRole('button', { name: boris.name }).click()
  const uploads: string[] = []
  here.on('request', (request) => request.method() === 'PUT' && uploads.push(request.url()))

  const filmAt = (place: string) =>
    Buffer.concat([Buffer.from('1a45dfa3', 'hex'), Buffer.from(place), Buffer.alloc(3_000_000, 'Привет, Борис! ')])
  const file = { name: 'CON.mkv', mimeType: 'video/x-matroska', buffer: filmAt('+55.7558+037.6173/') }
  await here.locator('.composer input[type=file]').setInputFiles(file)
  const pack = here.getByRole('region', { name: 'Вложения' })
  await expect(pack).toContainText('«CON.mkv» может хранить место съёмки') // it may stand there in another form, too
  await pack.getByRole('button', { name: 'Без сжатия' }).click()
  await expect(pack).toContainText('Без сжатия может остаться место съёмки')
  await pack.getByRole('button', { name: 'Сжать' }).click()
  const offers = async () => {
    await here.getByRole('button', { name: 'Напрямую (P2P)', exact: true }).click()
    await here.getByRole('button', { name: 'Отправить напрямую (P2P)' }).click()
  }
  const card = there.getByRole('region', { name: 'Прямая передача без серверов (P2P): _CON.mkv' })

  await offers()
  await there.getByRole('button', { name: 'Открыть чат' }).click()
  await expect(card.getByText('Входящий файл напрямую (P2P)')).toBeVisible()
  await card.getByRole('button', { name: 'Отклонить' }).click()
  await expect(here.getByText('Передача отменена')).toBeVisible()
  await expect(here.getByText('Отклонено получателем')).toBeVisible()
  for (const page of [here, there]) await page.getByRole('button', { name: 'Скрыть', exact: true }).click()

  await expect(pack).toContainText('CON.mkv') // it is still hers to send
  await offers()
  const download = there.waitForEvent('download')
  await card.getByRole('button', { name: 'Принять и сохранить' }).click()
  await expect(here.getByText('Файл передан напрямую')).toBeVisible({ timeout: 45_000 })
  await expect(card.getByText('Файл сохранён')).toBeVisible()
  expect(filmAt('+00.0000+000.0000/').equals(readFileSync(await (await download).path()))).toBe(true)
  await expect(pack).toBeHidden()
  expect(uploads).toEqual([])
})
