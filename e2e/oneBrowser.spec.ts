import type { Page } from '@playwright/test'
import { confirmDevices } from './support/devices'
import { expect, type Someone, test } from './support/journey'
import { enterAccount, signIn, signInWithKeys, untilRemembered } from './support/signIn'

const field = (page: Page) => page.getByLabel('Сообщение', { exact: true })
const form = (page: Page) => page.getByLabel('Логин')

async function opensTab(page: Page): Promise<Page> {
  const tab = await page.context().newPage()
  await tab.goto(page.url())
  return tab
}

async function signOut(page: Page): Promise<void> {
  await page
    .getByRole('button', { name: /паспорт/i })
    .first()
    .click()
  await page.getByRole('button', { name: 'Выйти' }).click()
  await page.getByRole('dialog').getByRole('button', { name: 'Выйти' }).click()
  await expect(form(page)).toBeVisible()
}

/** The browser brings back alone whoever came last: a page that loads anew before shows the others the form. */
const isLastToCome = (page: Page, { name }: Someone) =>
  expect
    .poll(() => page.evaluate(() => JSON.parse(localStorage.getItem('tremzorchat-account') ?? '{}') as unknown))
    .toMatchObject({ user: name, autoLogin: true })

const openChat = (page: Page, { name }: Someone) => page.getByRole('button', { name }).click()

test('two people in the tabs of one browser: each leaves alone, keeps what he typed, and comes back as himself', async ({
  people,
}) => {
  const [anna, boris, clara] = await people('anna', 'boris', 'clara')
  const hers = await anna.opens()
  await signInWithKeys(hers, anna)
  await untilRemembered(hers)
  const his = await opensTab(hers)
  await expect(his.getByRole('button', { name: clara.name })).toBeVisible()
  await signOut(his)
  await expect(form(hers)).toBeVisible()

  await enterAccount(hers, anna)
  await isLastToCome(hers, anna)
  await signIn(his, boris)
  await isLastToCome(his, boris)
  await openChat(hers, clara)
  await field(hers).fill('Борису пока не говори')
  await openChat(his, clara)
  await expect(field(his)).toHaveValue('')
  await his.reload()
  await openChat(his, clara)
  await expect(field(his)).toHaveValue('')
  await signOut(his)

  await openChat(hers, boris)
  await openChat(hers, clara)
  await expect(field(hers)).toHaveValue('Борису пока не говори')
  await hers.reload()
  await expect(form(hers)).toHaveValue(anna.name)
  await expect(hers.getByLabel('Пароль', { exact: true })).toHaveValue('')
  await enterAccount(hers, anna)
  await openChat(hers, clara)
  await expect(field(hers)).toHaveValue('Борису пока не говори')
})

test('a text from a second tab leaves through the first one, which has the keys; once that is closed, all is shown', async ({
  people,
}) => {
  const [anna, boris] = await people('anna', 'boris')
  const [first, there] = await Promise.all([anna.opens(), boris.opens()])
  await Promise.all([signInWithKeys(first, anna), signInWithKeys(there, boris)])
  await untilRemembered(first)
  await openChat(there, anna)
  await field(there).fill('Привет')
  await there.getByRole('button', { name: 'Отправить', exact: true }).click()
  await confirmDevices(there)
  const text = (page: Page) => page.getByRole('log', { name: 'Сообщения' }).getByText('Привет')
  await openChat(first, boris)
  await expect(text(first)).toBeVisible()

  const second = await opensTab(first)
  await openChat(second, boris)
  await expect(second.getByText('Нет сообщений – напишите первым')).toBeVisible()
  await field(second).fill('Буду в семь')
  await field(second).press('Enter')
  const answer = (page: Page) => page.getByRole('article').filter({ hasText: 'Буду в семь' })
  await confirmDevices(first)
  await expect(answer(there)).toBeVisible()
  await expect(answer(second).getByRole('img', { name: /На сервере|Доставлено|Прочитано/ })).toBeVisible()
  await first.close()
  await second.evaluate(() => window.dispatchEvent(new Event('focus'))) // as when he comes back to it
  await expect(text(second)).toBeVisible()
})

test('what one tab has sent no longer stands in the field of the other', async ({ people }) => {
  const [anna, boris] = await people('anna', 'boris')
  const first = await anna.opens()
  await signInWithKeys(first, anna)
  await untilRemembered(first)
  await openChat(first, boris)
  await field(first).fill('Буду в семь')
  await first.waitForFunction(() => Object.values(localStorage).some((item) => String(item).includes('Буду в семь')))
  const second = await opensTab(first)
  await openChat(second, boris)
  await expect(field(second)).toHaveValue('Буду в семь')
  await field(first).press('Enter')
  await expect(field(second)).toHaveValue('')

  await field(second).pressSequentially('Паша, насчёт билетов:')
  await first.waitForFunction(() => Object.values(localStorage).some((item) => String(item).includes('насчёт')))
  await field(first).fill('ок')
  await field(first).press('Enter')
  await expect(first.getByText('ок', { exact: true })).toBeVisible()
  await expect(field(second)).toHaveValue('Паша, насчёт билетов:')
})
