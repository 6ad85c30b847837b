import { createHash } from 'node:crypto'
import { readFileSync } from 'node:fs'
import { join } from 'node:path'
import type { Page } from '@playwright/test'
import { inAndroidApp } from './support/androidApp'
import { card } from './support/callPage'
import { confirmDevices } from './support/devices'
import { expect, test } from './support/journey'
import { signIn } from './support/signIn'

test.use({ build: 'product' })

const press = (page: Page, name: string | RegExp) => page.getByRole('button', { name }).first().click()

test('a phone is woken for messages, and a call over its lock screen shows nothing else', async ({ people, space }) => {
  test.slow() // two browsers, and a call
  const [anna, boris] = await people('anna', 'boris')
  const phone = await anna.opens({ viewport: { width: 390, height: 844 } })
  phone.setDefaultTimeout(30_000)
  await inAndroidApp(phone)
  const there = await boris.opens({ viewport: { width: 1280, height: 800 } })
  await Promise.all([signIn(phone, anna), signIn(there, boris)])

  await press(phone, /^Паспорт/)
  await press(phone, 'Параметры')
  const background = phone.getByRole('region', { name: 'Работа в фоне' })
  const report = background.getByText(/адрес уведомлений: есть/)
  await background.getByRole('button', { name: 'Проверить', exact: true }).click()
  for (const line of ['шлюз подтвердил: да', 'включение: принято сервером', 'готовность: готово'])
    await expect(report).toContainText(line, { timeout: 30_000 })
  await phone.keyboard.press('Escape')

  await phone.evaluate(() => (window.phone.covered = true))
  await press(there, anna.name)
  for (const text of ['раз', 'два', 'три']) {
    await there.getByLabel('Сообщение', { exact: true }).fill(text)
    await there.getByRole('button', { name: 'Отправить', exact: true }).click()
    if (text === 'раз') await confirmDevices(there)
  }
  const notices = () => phone.evaluate(() => [...window.phone.notices.values()].map(({ body }) => body))
  await expect.poll(notices).toEqual(['раз\nдва\nтри'])
  expect(await phone.evaluate(() => window.phone.rings)).toBe(1)
  await phone.evaluate(() => (window.phone.covered = false))
  await press(phone, /^Чаты/)
  await press(phone, boris.name)
  await expect.poll(notices).toEqual([])

  const lock = (locked: boolean) =>
    phone.evaluate((is) => {
      window.phone.locked = is
      window.dispatchEvent(new Event('focus'))
    }, locked)
  await lock(true)
  await expect(phone.getByText('Входящий звонок…')).toBeVisible()
  await expect(phone.getByRole('button', { name: boris.name })).toHaveCount(0)
  await press(there, 'Позвонить')
  await press(phone, 'Ответить')
  await expect(phone.getByText('На линии').first()).toBeVisible({ timeout: 45_000 })
  await expect(phone.getByRole('button', { name: 'Добавить участника' })).toHaveCount(0)
  const toChat = phone.getByRole('button', { name: 'В чат – звонок продолжается' })
  const functions = phone.getByRole('button', { name: 'Функции звонка' })
  for (const button of [toChat, functions]) await expect(button).toHaveCount(0)
  await lock(false) // the chats are back while the call goes on
  await toChat.click()
  await press(phone, 'Назад к списку')
  await expect(phone.getByRole('button', { name: boris.name }).first()).toBeVisible()
  await expect(phone.getByText('На линии', { exact: true })).toBeVisible()
  await lock(true)
  await expect(phone.getByRole('button', { name: boris.name })).toHaveCount(0)
  await card(there).getByRole('button', { name: 'Положить трубку' }).click()
  await expect(phone.getByRole('button', { name: boris.name }).first()).toBeVisible()
  expect(await phone.evaluate(() => window.phone.locked)).toBe(false)

  await press(phone, /^Паспорт/)
  await press(phone, 'Выйти')
  await phone.getByRole('dialog').getByRole('button', { name: 'Выйти' }).click()
  await expect(phone.getByLabel('Логин')).toBeVisible()
  const log = readFileSync(join(space.folder, 'prosody.log'), 'utf8')
  expect(log.match(new RegExp(`pushes for ${anna.jid}\\S*: \\w+`, 'g'))?.at(-1)).toContain('disable')
})

test('a phone installs the very package that is offered now', async ({ people }) => {
  const [anna] = await people('anna')
  const phone = await anna.opens({ viewport: { width: 390, height: 844 } })
  const apkOf = (version: string) => `TremzorChat-${version}-release.apk`
  const offer = { version: '0.6.56', apk: apkOf('0.6.55'), sent: 'damaged' }
  await phone.route('https://update.kavinta.test/android/**', (route) => {
    const { version, apk, sent } = offer
    const sha256 = { [apk]: createHash('sha256').update(version).digest('hex') }
    const manifest = JSON.stringify({ version, versionCode: 155, apk, sha256 })
    const body = route.request().url().includes('latest.json') ? manifest : sent
    return route.fulfill({ body, headers: { 'access-control-allow-origin': '*' } })
  })
  await inAndroidApp(phone)
  await signIn(phone, anna)
  await press(phone, /^Паспорт/)
  await press(phone, 'Параметры')
  const version = phone.getByRole('region', { name: 'Версия' })
  const button = (name: string) => version.getByRole('button', { name })
  await button('Проверить обновления').click()
  await expect(version).toContainText(
    'Сервер обновлений недоступен: недопустимое имя APK в манифесте. Повторим сами через ',
  )

  offer.apk = apkOf('0.6.56')
  await button('Проверить обновления').click()
  await button('Скачать').click()
  await expect(version).toContainText('Не удалось скачать: ')
  offer.sent = '0.6.56'
  await button('Проверить обновления').click() // what was asked for comes by itself now
  await expect(button('Установить')).toBeVisible()

  Object.assign(offer, { version: '0.6.57', apk: apkOf('0.6.57'), sent: '0.6.57' })
  await phone.evaluate(() => document.dispatchEvent(new Event('visibilitychange')))
  await button('Скачать').click()
  await button('Установить').click()
  await expect.poll(() => phone.evaluate(() => window.phone.installed)).toEqual([apkOf('0.6.57')])
})
