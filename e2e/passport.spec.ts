import type { Page } from '@playwright/test'
import { expect, test } from './support/journey'
import { signIn, untilRemembered } from './support/signIn'

const RELAY = 'https://relay.kavinta.test'
const openPassport = (page: Page) => page.getByRole('button', { name: 'Паспорт' }).first().click()

/** Everything that the page keeps. */
const storedTexts = (page: Page) => page.evaluate(() => JSON.stringify(Object.entries(localStorage)))

test('a Telegram account is bound by the bot, and the bots tell what they know', async ({ people, space }) => {
  test.slow() // the relay is silent for a while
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
  await page.getByText('Эволюция аватара').click()
  const growth = page.getByRole('region', { name: 'Прогресс эволюции' })
  for (const text of [/1\s440 опыта/, 'Ещё 210 опыта', /Вход в приложение.*Начислено/])
    await expect(growth).toContainText(text)
  await expect(page.getByText('Telegram: не привязан')).toBeVisible()
  await page.route(/\/v1\/bind\//, () => {}, { times: 1 }) // a question that never gets an answer
  const opened = page.waitForEvent('popup')
  await page.getByRole('button', { name: 'Привязать Telegram' }).click()
  const bot = await opened
  expect(bot.url()).toMatch(/\?start=bind_[\da-f]{24}$/)
  expect(await bot.evaluate(() => window.opener as unknown)).toBeNull()
  await expect(page.getByText('Telegram: ждём ответ бота')).toBeVisible()
  await bot.getByRole('button', { name: 'Подтвердить' }).click()
  await expect(page.getByText('Telegram: подтверждён · anna_tg')).toBeVisible({ timeout: 40_000 })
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
  const answered = page.waitForResponse((response) => response.url().includes('/v1/partner') && response.ok())
  await page.getByRole('button', { name: 'Партнёр', exact: true }).click()
  await expect(page.getByRole('region', { name: 'Основные показатели' })).toContainText('450 ★')
  const report = page.waitForEvent('download')
  await page.getByRole('button', { name: 'По дням CSV' }).click()
  expect((await report).suggestedFilename()).toMatch(/^tremzor-partner-daily-[\d-]{10}\.csv$/)
  await expect(page.getByText('Отчёт передан на сохранение')).toBeVisible()
  const statistics = (await (await answered).json()) as { daily: { earnedStars: number }[] }
  statistics.daily[0]!.earnedStars++ // now the days don't add up
  const headers = { 'access-control-allow-origin': '*' }
  await page.route(/\/v1\/partner/, (route) => route.fulfill({ headers, json: statistics }))
  await page.getByRole('button', { name: 'Обновить статистику' }).click()
  await expect(page.getByText('Не удалось проверить ответ кабинета. Повторите позже.')).toBeVisible()
  await expect(page.getByText('450 ★')).toHaveCount(0)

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

  // The relay takes the token back.
  await page.route(/\/v1\/passport$/, (route) => route.fulfill({ status: 401, headers }))
  await page.getByRole('button', { name: 'Партнёр', exact: true }).click()
  await openPassport(page)
  await expect(page.getByText('Telegram: не привязан')).toBeVisible()
  await expect(page.getByRole('button', { name: 'Привязать Telegram' })).toBeVisible()
  await page.getByRole('button', { name: 'Партнёр', exact: true }).click()
  await expect(page.getByText('Привяжите аккаунт в Паспорте, чтобы открыть свою статистику.')).toBeVisible()
  await openPassport(page)

  await page.getByRole('button', { name: 'Выйти' }).click()
  await page.getByRole('dialog').getByRole('button', { name: 'Выйти' }).click()
  await expect(page.getByLabel('Логин')).toBeVisible()
  expect(await storedTexts(page)).not.toContain('tremzor.passport.')
})
