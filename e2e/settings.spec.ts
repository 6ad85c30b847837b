import { copyFileSync, mkdtempSync, readdirSync, readFileSync, rmSync, symlinkSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import type { Page } from '@playwright/test'
import { listen, pageFiles } from '../devshell/pageServer'
import { portBlocks } from '../space/portBlocks'
import { expect, test } from './support/journey'
import { signIn, untilRemembered } from './support/signIn'

const openSection = (page: Page, name: string) =>
  page.getByRole('navigation', { name: 'Разделы параметров' }).getByRole('button', { name }).click()

test('everything can be changed in one place, at once and for good', async ({ people, space }) => {
  test.slow() // she signs in twice
  const [anna] = await people('anna', 'boris')
  const { page, shell } = await anna.opensDesktop({ viewport: { width: 1280, height: 800 } })
  await signIn(page, anna)
  await page.getByRole('button', { name: 'Паспорт' }).click()
  await page.getByRole('button', { name: 'Параметры' }).click()
  const dialog = page.getByRole('dialog', { name: 'Параметры' })
  await expect(dialog.getByRole('heading', { name: 'Общие' })).toBeVisible()
  await page.getByRole('button', { name: 'На весь экран' }).click() // no dialog covers the window's own buttons
  await expect.poll(() => shell.calls.some(({ member }) => member === 'windowToggleMaximize')).toBe(true)

  // An update comes, and is installed when the user says so.
  shell.tell('updateState', { status: 'available', version: '0.6.60' })
  await expect(dialog.getByRole('button', { name: 'Скачать' })).toBeVisible()
  await expect(page.locator('.rail-button').first()).toHaveAttribute('aria-label', 'Есть обновление, паспорт')
  shell.tell('updateState', { status: 'downloading', version: '0.6.60', percent: 40 })
  await expect(dialog.getByRole('button', { name: 'Качаю 40%' })).toBeDisabled()
  shell.tell('updateState', { status: 'ready', version: '0.6.60' })
  await dialog.getByRole('button', { name: 'Установить' }).click()
  await expect.poll(() => shell.calls.filter(({ member }) => member === 'updateInstall').length).toBe(1)

  await openSection(page, 'Облик')
  await dialog.getByRole('button', { name: 'Нептун' }).click()
  await openSection(page, 'Уведомления')
  await dialog.getByRole('slider', { name: 'Сообщения' }).fill('40')
  const saved = () => shell.calls.findLast(({ member }) => member === 'profileSaveSettings')?.args[0]
  await expect.poll(saved).toMatchObject({ msgVolume: 40, look: { selected: 'neptune' } })

  // A report leaves with what has just happened, and without what people wrote.
  await openSection(page, 'Логи')
  await dialog.getByRole('button', { name: 'Записать test' }).click()
  await dialog.getByRole('button', { name: 'Отправить разработчикам' }).click()
  await expect(dialog.getByText('Спасибо Вам 🪐')).toBeVisible()
  expect(readFileSync(join(space.folder, 'reports.txt'), 'utf8')).toContain('manual test log entry')

  await openSection(page, 'Чаты')
  await dialog.getByRole('switch', { name: 'Enter отправляет сообщение' }).uncheck()
  await dialog.getByRole('button', { name: 'Закрыть', exact: true }).click()
  await page.getByRole('button', { name: /^Чаты/ }).first().click()
  await page.locator('.chat-row', { hasText: 'boris' }).click()
  const field = page.getByRole('textbox', { name: 'Сообщение' })
  await field.fill('раз')
  await field.press('Enter')
  await expect(field).toHaveValue('раз\n')
  await field.press('Control+Enter')
  await expect(field).toHaveValue('')

  await page.getByRole('button', { name: 'Готово', exact: true }).click() // he has no keys yet

  // An address that leads nowhere: the session keeps its own, and who signs in again finds the way back.
  const sockets: string[] = []
  page.on('websocket', (socket) => sockets.push(socket.url()))
  await page
    .getByRole('button', { name: /паспорт/i })
    .first()
    .click()
  await page.getByRole('button', { name: 'Параметры' }).click()
  await openSection(page, 'Расширенные')
  await dialog.getByLabel('WebSocket URL').fill('wss://chat.another.test/ws')
  await space.control('cut', anna.jid)
  await expect.poll(() => sockets.length).toBeGreaterThan(0)
  expect(sockets.join()).not.toContain('another')
  await openSection(page, 'Учётные записи')
  await expect(dialog.getByText('В сети')).toBeVisible()
  await dialog.getByRole('button', { name: 'Выйти' }).click()
  await page.getByRole('dialog', { name: 'Подтверждение' }).getByRole('button', { name: 'Выйти' }).click()
  await page.getByRole('button', { name: 'Войти', exact: true }).click()
  await expect(page.getByText('по адресу из параметров: wss://chat.another.test/ws')).toBeVisible()
  await page.getByRole('button', { name: 'Войти по обычному адресу' }).click()
  await expect(page.getByRole('button', { name: 'Избранное' })).toBeVisible()
})

test('the web page loads anew for an update, and only then', async ({ people }) => {
  const [anna] = await people('anna')
  // A site of its own, whose worker changes.
  const folder = mkdtempSync(join(tmpdir(), 'site-'))
  for (const name of readdirSync('dist-web'))
    if (name !== 'sw.js') symlinkSync(resolve('dist-web', name), join(folder, name))
  copyFileSync('dist-web/sw.js', join(folder, 'sw.js'))
  const site = await listen(pageFiles(folder), portBlocks())
  const page = await anna.opens({ serviceWorkers: 'allow' })
  await page.goto(`http://localhost:${site.port}/`)
  let loads = 0
  page.on('load', () => loads++)
  await signIn(page, anna)
  const active = () => page.evaluate(async () => (await navigator.serviceWorker.getRegistration())?.active?.state)
  await expect.poll(active).toBe('activated')
  await untilRemembered(page)
  expect(loads).toBe(0)
  await page.reload()
  await expect(page.getByRole('button', { name: 'Избранное' })).toBeVisible()
  expect(await page.evaluate(() => Boolean(navigator.serviceWorker.controller))).toBe(true)
  expect(loads).toBe(1)

  writeFileSync(join(folder, 'sw.js'), `// newer\n${readFileSync('dist-web/sw.js', 'utf8')}`)
  await page
    .getByRole('button', { name: /паспорт$/i })
    .first()
    .click()
  await page.getByRole('button', { name: 'Параметры' }).click()
  const check = page.getByRole('button', { name: 'Проверить обновления' })
  const install = page.getByRole('button', { name: 'Установить' })
  await expect(async () => {
    if (await check.isVisible()) await check.click({ timeout: 1000 }) // the browser may have looked by itself
    await expect(install).toBeVisible({ timeout: 5000 })
  }).toPass()
  await Promise.all([page.waitForEvent('load'), install.click()])
  await expect(page.getByRole('button', { name: 'Избранное' })).toBeVisible()
  expect(loads).toBe(2)
  await site.stop()
  rmSync(folder, { recursive: true })
})
