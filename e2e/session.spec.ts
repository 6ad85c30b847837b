import { expect, test } from './support/journey'
import { signIn } from './support/signIn'

test('an installation is known to its contacts by one name', async ({ people }) => {
  const [anna, boris] = await people('anna', 'boris')
  const boriss = await boris.connects()
  const page = await anna.opens()
  await signIn(page, anna)
  const presence = await boriss.receives(new RegExp(`<presence[^>]*from=.${anna.jid}/`))
  const resource = /tremzorchat\.web\.([a-z0-9]{6})/.exec(presence)?.[1]
  expect(resource).toBe(await page.evaluate(() => sessionStorage.getItem('tremzorchat-xmpp-resource')))
})

test('a silent server is given up after eight seconds for the second one', async ({ people }) => {
  const [anna] = await people('anna')
  const page = await anna.opens()
  const addresses: string[] = []
  page.on('websocket', (socket) => addresses.push(new URL(socket.url()).host))
  await page.routeWebSocket('wss://kavinta.test/**', () => {}) // connects, and never says a word
  await page.getByLabel('Логин').fill(anna.name)
  await page.getByLabel('Пароль', { exact: true }).fill(anna.password)
  await page.getByRole('button', { name: 'Войти', exact: true }).click()
  await expect(page.getByText('Сервер не ответил вовремя. Подключаемся повторно.')).toBeVisible({ timeout: 12_000 })
  await expect(page.getByRole('button', { name: 'Это новый аппарат' })).toBeVisible({ timeout: 10_000 })
  expect(addresses.at(-1)).toBe('update.kavinta.test')
})

test('a refused password says so and lets one type again', async ({ people }) => {
  const [anna] = await people('anna')
  const page = await anna.opens()
  const password = page.getByLabel('Пароль', { exact: true })
  await page.getByLabel('Логин').fill(anna.name)
  await password.fill('чужой')
  await page.getByRole('button', { name: 'Войти', exact: true }).click()
  await expect(page.getByText('Неверный логин или пароль')).toBeVisible()
  await password.fill(anna.password)
  await page.getByRole('button', { name: 'Войти', exact: true }).click()
  await expect(page.getByRole('button', { name: 'Это новый аппарат' })).toBeVisible()
})
