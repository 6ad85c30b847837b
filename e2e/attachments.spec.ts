import { readFileSync } from 'node:fs'
import type { Page } from '@playwright/test'
import { domain } from '../space/server'
import { expect, test } from './support/journey'
import { signIn } from './support/signIn'

const fileService = `https://share.${domain}/**`
const contract = Buffer.from('Договор о тайне. '.repeat(200))

async function attach(page: Page, name: string, mimeType = 'application/pdf'): Promise<void> {
  await page.locator('input[type=file]').setInputFiles({ name, mimeType, buffer: contract })
  await page.getByRole('button', { name: 'Отправить', exact: true }).click()
}

const openChat = (page: Page, name: string) => page.getByRole('button', { name }).first().click()

test('a file arrives as it was, and the server can neither read nor name it', async ({ people }) => {
  const [anna, boris] = await people('anna', 'boris')
  const [here, there] = await Promise.all([anna.opens(), boris.opens()])
  await Promise.all([signIn(here, anna), signIn(there, boris)])
  await openChat(here, boris.name)
  await openChat(there, anna.name)
  const upload = here.waitForRequest((request) => request.method() === 'PUT')
  await attach(here, 'договор.pdf')
  const stored = await upload
  expect(stored.url()).toMatch(/\/[0-9a-f-]{36}\.bin$/)
  expect(await stored.headerValue('content-type')).toBe('application/octet-stream')
  expect(await stored.headerValue('content-length')).toBe(String(contract.length + 16))

  await there.evaluate(() => Reflect.deleteProperty(window, 'showSaveFilePicker')) // nobody can answer it here
  const download = there.waitForEvent('download')
  await there.getByTitle('Скачать вложение').click()
  const saved = await download
  expect(saved.suggestedFilename()).toBe('договор.pdf')
  expect(readFileSync(await saved.path()).equals(contract)).toBe(true)
})

test('an attachment that does not come can be looked into and asked for again', async ({ people }) => {
  const [anna, boris] = await people('anna', 'boris')
  const [here, there] = await Promise.all([anna.opens(), boris.opens()])
  await Promise.all([signIn(here, anna), signIn(there, boris)])
  await openChat(here, boris.name)
  await openChat(there, anna.name)
  await there.route(fileService, (route) =>
    route.fulfill({ status: 404, headers: { 'access-control-allow-origin': '*' } }),
  )
  await attach(here, 'фильм.mp4', 'video/mp4')
  await expect(there.getByText('Не удалось расшифровать файл')).toBeVisible()
  await expect(there.getByText(`Сервер share.${domain} не нашёл файл (HTTP 404).`)).toBeVisible()
  await there.getByRole('button', { name: 'Посмотреть процесс' }).click()
  const steps = there.getByRole('dialog', { name: 'Процесс расшифровки' })
  await expect(steps).toContainText('Не удалось получить файл')
  await expect(steps).toContainText('Не получилось за')
  await steps.getByRole('button', { name: 'Закрыть журнал' }).click()

  await there.unroute(fileService)
  await there.getByRole('button', { name: 'Повторить' }).click()
  await expect(there.locator('video[src^="blob:"]')).toBeVisible()
})

test('a file that the line kept goes by itself, once', async ({ people, space }) => {
  const [anna, boris] = await people('anna', 'boris')
  const [here, there] = await Promise.all([anna.opens(), boris.opens()])
  await Promise.all([signIn(here, anna), signIn(there, boris)])
  await openChat(here, boris.name)
  await openChat(there, anna.name)
  await here.route(fileService, (route) => route.abort())
  await attach(here, 'смета.pdf')
  await expect(here.getByText(/^Сеть подвела. Файл сохранён, отправим сами/)).toBeVisible()
  const waiting = here.getByRole('region', { name: 'Вложения' })
  await expect(waiting).toBeVisible()
  await here.unroute(fileService)
  await space.control('cut', anna.jid)
  await expect(there.getByTitle('Скачать вложение')).toBeVisible()
  await expect(waiting).toBeHidden()
  await expect(there.getByTitle('Скачать вложение')).toHaveCount(1)
})
