import type { Page } from '@playwright/test'
import { expect, test } from './support/journey'
import { signIn, untilRemembered } from './support/signIn'

const RELAY = 'https://relay.kavinta.test'
const openPassport = (page: Page) => page.getByRole('button', { name: 'Паспорт' }).first().click()

/** Everything that the page keeps. */
const storedTexts = (page: Page) => page.evaluate(() => JSON.stringify(Object.entries(localStorage)))

test('a Telegram account is bound by the bot, and the bots tell what they know', async ({ people, space }) => {
  const [anna] = await people('anna')
  await space.control('xp', `${anna.name} 1438`)
  const page = await anna.opens()
  await page.evaluate((passportRelayUrl) => {
    localStorage.setItem('tremzorchat-settings', JSON.stringify({ state: { passportRelayUrl }, version: 0 }))
  }, RELAY)
  await page.reload()
  await signIn(page, anna)
  await untilRemembered(page)
  const tokens: string[] = []
  page.on('request', (request) => {
    const token = request.headers().authorization
    if (token) tokens.push(`${new URL(request.url()).host} ${token}`)
  })

  await openPassport(page)
  await expect(page.getByText('Уровень 16 / 25')).toBeVisible()
  await expect(page.getByText('Telegram: не привязан')).toBeVisible()
  const opened = page.waitForEvent('popup')
  await page.getByRole('button', { name: 'Привязать Telegram' }).click()
  const bot = await opened
  expect(bot.url()).toMatch(/\?start=bind_[\da-f]{24}$/)
  await expect(page.getByText('Telegram: ждём ответ бота')).toBeVisible()
  await bot.getByRole('button', { name: 'Подтвердить' }).click()
  await expect(page.getByText('Telegram: подтверждён · anna_tg')).toBeVisible()
  await expect(page.getByText('MERIDAX')).toBeVisible()
  const token = tokens[0]!.split(' ').at(-1)!
  expect(await storedTexts(page)).not.toContain(token)

  await page.reload()
  await page.getByRole('button', { name: 'ВПН', exact: true }).click()
  await expect(page.getByText('Telegram @anna_tg')).toBeVisible()
  await expect(page.getByRole('region', { name: 'Из бота: VPN' })).toBeVisible()
  await page.getByRole('radio', { name: /6 месяцев/ }).check()
  await expect(page.getByText(/1\s382 ₽/)).toBeVisible()

  await page.evaluate(() => Reflect.deleteProperty(window, 'showSaveFilePicker'))
  await page.getByRole('button', { name: 'Партнёр', exact: true }).click()
  await expect(page.getByRole('region', { name: 'Основные показатели' })).toContainText('450 ★')
  const report = page.waitForEvent('download')
  await page.getByRole('button', { name: 'По дням CSV' }).click()
  expect((await report).suggestedFilename()).toMatch(/^tremzor-partner-daily-[\d-]{10}\.csv$/)
  await expect(page.getByText('Отчёт передан на сохранение')).toBeVisible()

  // Another relay never sees the token, and the first one finds it again.
  const setRelay = (address: string) =>
    page.evaluate((passportRelayUrl) => {
      const stored = JSON.parse(localStorage.getItem('tremzorchat-settings')!) as { state: object }
      localStorage.setItem(
        'tremzorchat-settings',
        JSON.stringify({ ...stored, state: { ...stored.state, passportRelayUrl } }),
      )
    }, address)
  await setRelay('https://update.kavinta.test')
  await page.reload()
  await openPassport(page)
  await expect(page.getByText('Telegram: не привязан')).toBeVisible()
  await setRelay(RELAY)
  await page.reload()
  await openPassport(page)
  await expect(page.getByText('Telegram: подтверждён · anna_tg')).toBeVisible()
  expect(new Set(tokens.map((one) => one.split(' ')[0]))).toEqual(new Set(['relay.kavinta.test']))

  await page.getByRole('button', { name: 'Выйти' }).click()
  await page.getByRole('dialog').getByRole('button', { name: 'Выйти' }).click()
  await expect(page.getByLabel('Логин')).toBeVisible()
  expect(await storedTexts(page)).not.toContain('tremzor.passport.')
})
