import type { Page } from '@playwright/test'
import { expect, test } from './support/journey'
import { enterAccount, signIn, untilRemembered } from './support/signIn'

const storedAccount = (page: Page) => page.evaluate(() => localStorage.getItem('tremzorchat-account'))

test('signing in, staying signed in, and leaving', async ({ people }) => {
  const [anna] = await people('anna')
  const page = await anna.opens()
  const enter = page.getByRole('button', { name: 'Войти', exact: true })
  await expect(enter).toBeDisabled()
  await page.getByLabel('Логин').fill('анна')
  await page.keyboard.press('Enter')
  await page.keyboard.type('secret')
  await page.keyboard.press('Enter')
  await expect(page.getByText('Логин набран русскими буквами.')).toBeVisible()
  await page.getByLabel('Логин').fill(anna.name)
  await page.getByLabel('Пароль', { exact: true }).fill('не тот')
  await enter.click()
  await expect(page.getByText('Неверный логин или пароль')).toBeVisible()
  expect(await storedAccount(page)).toBeNull()

  await signIn(page, anna)
  const chats = page.getByRole('button', { name: 'Чаты', exact: true })
  await expect(chats).toBeVisible()
  await expect.poll(() => storedAccount(page)).toContain('"autoLogin":true')
  await untilRemembered(page)
  expect(await page.evaluate(() => JSON.stringify(localStorage))).not.toContain(anna.password)

  await page.reload()
  await expect(chats).toBeVisible()
  await expect(page.getByLabel('Логин')).toBeHidden()

  await page.getByRole('button', { name: /паспорт/i }).click()
  await page.getByRole('button', { name: 'Выйти' }).click()
  await page.getByRole('dialog', { name: 'Подтверждение' }).getByRole('button', { name: 'Выйти' }).click()
  await expect(page.getByLabel('Логин')).toHaveValue(anna.name)

  const sockets: string[] = []
  page.on('websocket', (socket) => sockets.push(socket.url()))
  await page.reload()
  await expect(page.getByLabel('Логин')).toHaveValue(anna.name)
  await expect(enter).toBeEnabled()
  expect(sockets).toEqual([])

  // One press signs in, but whoever comes by can't read the password.
  const password = page.getByLabel('Пароль', { exact: true })
  await expect(page.getByLabel('Показать пароль')).toHaveCount(0)
  await password.press('End')
  await password.press('x')
  await expect(password).toHaveValue('x')
})

test('the password goes to the domain that it was typed for, and to no other', async ({ people }) => {
  const [anna] = await people('anna')
  const page = await anna.opens()
  await signIn(page, anna)
  await page.getByRole('button', { name: /паспорт/i }).click()
  await page.getByRole('button', { name: 'Выйти' }).click()
  await page.getByRole('dialog').getByRole('button', { name: 'Выйти' }).click()

  const sockets: string[] = []
  page.on('websocket', (socket) => sockets.push(socket.url()))
  await page.getByLabel('Домен сервера').fill('another.test')
  await page.getByRole('button', { name: 'Войти', exact: true }).click()
  await expect.poll(() => sockets.length).toBeGreaterThan(0)
  for (const url of sockets) expect(url).toBe('wss://another.test/xmpp-websocket')
})

test('a server that answers late still remembers the sign-in, and its tries take no field away', async ({ people }) => {
  const [anna] = await people('anna')
  const page = await anna.opens()
  const whole = page.waitForEvent('console', (line) => line.text().includes('local history sync init'))
  await Promise.all([whole, page.reload()]) // what isn't loaded when the connection goes can't sign in
  await page.context().setOffline(true)
  await enterAccount(page, anna)
  await expect(page.getByText('Подключаемся повторно.')).toBeVisible()
  const domain = page.getByLabel('Домен сервера')
  await domain.focus()
  await page.waitForEvent('websocket')
  await expect(page.getByText('Подключаемся повторно.')).toBeVisible()
  await expect(domain).toBeFocused()

  await page.context().setOffline(false)
  await expect.poll(() => storedAccount(page)).toContain('"autoLogin":true')
})

test('a saved password that the server refuses is tried once, and forgotten', async ({ people }) => {
  const [anna] = await people('anna')
  const page = await anna.opens()
  await signIn(page, anna)
  await untilRemembered(page)
  const elsewhere = await anna.connects()
  const change = `<username>${anna.name}</username><password>another</password>`
  await elsewhere.iq('set', `<query xmlns="jabber:iq:register">${change}</query>`)

  await page.reload()
  await expect(page.getByText('Неверный логин или пароль')).toBeVisible()
  await expect.poll(() => storedAccount(page)).toBeNull()
  await enterAccount(page, { ...anna, password: 'another' })
  await expect(page.getByRole('button', { name: 'Избранное' })).toBeVisible()
})

test('a program that loaded only in part says so, and a restart mends it, for a saved account by itself', async ({
  people,
}) => {
  const [anna] = await people('anna')
  const page = await anna.opens()
  const wiring = /\/wiring-/
  const missing = page.getByRole('alert').filter({ hasText: 'Программа загрузилась не вся' })
  const restart = page.getByRole('button', { name: 'Перезапустить' })

  await page.route(wiring, (route) => route.abort())
  await page.reload()
  await enterAccount(page, anna)
  await expect(missing).toBeVisible()
  await page.unroute(wiring)
  await restart.click()
  await signIn(page, anna)
  await untilRemembered(page)

  await page.route(wiring, (route) => route.abort())
  await page.reload()
  await expect(missing).toBeVisible()
  await page.unroute(wiring)
  await restart.click()
  await expect(page.getByRole('button', { name: 'Избранное' })).toBeVisible()
})
