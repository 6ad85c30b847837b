import { appendFileSync, cpSync, mkdtempSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Page } from '@playwright/test'
import { listen, pageFiles } from '../devshell/pageServer'
import { portBlocks } from '../space/portBlocks'
import { createCabin, openSection as openCabins, rowOf } from './support/cabinScreens'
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

test('a new version of the web page leaves nobody stuck in the old one, and is news only there', async ({ people }) => {
  test.slow() // the page loads four times
  const [anna] = await people('anna')
  const folder = mkdtempSync(join(tmpdir(), 'site-'))
  cpSync('dist-web', folder, { recursive: true })
  const site = await listen(pageFiles(folder), portBlocks())
  let assets = 'assets'
  /** All files have other addresses from then on, and nothing is left at the old ones. */
  const release = () => {
    const old = assets
    assets += '-new'
    renameSync(join(folder, old), join(folder, assets))
    const start = join(folder, 'index.html')
    writeFileSync(start, readFileSync(start, 'utf8').replaceAll(`${old}/`, `${assets}/`))
    appendFileSync(join(folder, 'sw.js'), `// ${assets}\n`)
  }
  const page = await anna.opens({ serviceWorkers: 'allow' })
  await page.goto(`http://localhost:${site.port}/`)
  let loads = 0
  page.on('load', () => loads++)
  await signIn(page, anna)
  const worker = (state: 'active' | 'waiting') =>
    page.evaluate(async (which) => (await navigator.serviceWorker.getRegistration())?.[which]?.state, state)
  await expect.poll(() => worker('active')).toBe('activated')
  await untilRemembered(page)
  await openCabins(page)
  await createCabin(page, 'Дача')
  expect(loads).toBe(0)

  // Her first visit. The page looks for a new version every hour.
  const passport = page.getByRole('button', { name: /паспорт$/i }).first()
  const update = async () => {
    await page.evaluate(async () => {
      await (await navigator.serviceWorker.getRegistration())!.update()
    })
    await expect(passport).toHaveAccessibleName('Есть обновление, паспорт')
    await passport.click()
    await Promise.all([page.waitForEvent('load'), page.getByRole('button', { name: 'Обновить', exact: true }).click()])
  }
  release()
  await update()

  await openCabins(page)
  await expect(rowOf(page, 'Дача')).toBeVisible()
  release()
  await rowOf(page, 'Дача').click()
  await expect(page.getByText('Программа загрузилась не вся. Проверьте связь и перезапустите её.')).toBeVisible()
  await Promise.all([page.waitForEvent('load'), page.getByRole('button', { name: 'Перезапустить' }).click()])

  // The worker of what she has now comes after it, and waits.
  await expect.poll(() => worker('waiting')).toBe('installed')
  await passport.click()
  await page.getByRole('button', { name: 'Проверить обновление' }).click()
  await expect(page.getByText('Установлена последняя версия')).toBeVisible()
  expect(loads).toBe(2)

  release()
  await update()
  await expect(page.getByRole('button', { name: 'Избранное' })).toBeVisible()
  expect(loads).toBe(3)
  await site.stop()
  rmSync(folder, { recursive: true })
})
