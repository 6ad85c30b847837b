import type { Page } from '@playwright/test'
import { createCabin, giveAccess, openSection, rowOf } from './support/cabinScreens'
import { expect, type Someone, test } from './support/journey'
import { signInWithKeys } from './support/signIn'

const chatOf = (page: Page) => page.getByRole('complementary', { name: 'Чат каюты' })
const textIn = (page: Page, text: string) => chatOf(page).getByText(text, { exact: true })

const open = (page: Page) =>
  page
    .getByRole('button', { name: /^Открыть каюту/ })
    .first()
    .click()

async function enter(page: Page): Promise<void> {
  await openSection(page)
  await rowOf(page, 'Гостиная').click()
  await open(page)
}

/** She founds the cabin, and he comes in. */
async function meet(her: Page, his: Page, invited: Someone[]): Promise<void> {
  await openSection(her)
  await createCabin(her, 'Гостиная', invited)
  await open(her)
  await enter(his)
  await his.getByRole('button', { name: 'Разрешить всем' }).click()
}

async function showChat(page: Page): Promise<void> {
  const button = page.getByRole('button', { name: /^Чат каюты/ })
  if ((await button.getAttribute('aria-expanded')) !== 'true') await button.click()
  await expect(chatOf(page)).toBeVisible()
}

async function say(page: Page, text: string): Promise<void> {
  await chatOf(page).getByLabel('Сообщение', { exact: true }).fill(text)
  await chatOf(page).getByLabel('Сообщение', { exact: true }).press('Enter')
  await expect(textIn(page, text)).toBeVisible()
}

test('whoever comes into a cabin later finds all that was said there, also by those who have left', async ({
  people,
  space,
}) => {
  test.setTimeout(240_000)
  const [anna, boris, vera] = await people('anna', 'boris', 'vera')
  const leave = async (page: Page, { jid }: Someone) => {
    const tail = await page.evaluate(() => sessionStorage.getItem('tremzorchat-xmpp-resource'))
    await space.control('kick', `${jid}/tremzorchat.web.${tail}`) // or the server waits for the page to return
    await page.goto('about:blank')
  }
  const [her, his, hers] = await Promise.all([anna.opens(), boris.opens(), vera.opens()])
  await Promise.all([signInWithKeys(her, anna), signInWithKeys(his, boris), signInWithKeys(hers, vera)])
  await meet(her, his, [boris, vera])
  for (const page of [her, his]) await showChat(page)
  const texts = ['Ключ у соседки', ...Array.from({ length: 11 }, (_, n) => `Шаг ${n + 1}`)]
  for (const text of texts) await say(her, text)
  await expect(textIn(his, texts.at(-1)!)).toBeVisible({ timeout: 60_000 })
  await leave(her, anna)
  await expect(his.getByText('1 / 10 в голосе')).toBeVisible({ timeout: 90_000 })
  await say(his, 'Хорошо')

  for (const isReloaded of [false, true]) {
    if (isReloaded) await hers.reload()
    await enter(hers)
    if (!isReloaded) await hers.getByRole('button', { name: 'Разрешить всем' }).click()
    await showChat(hers)
    await expect(textIn(hers, 'Хорошо')).toBeVisible({ timeout: 60_000 })
    const bodies = () => chatOf(hers).locator('.msg-text').allTextContents()
    await expect.poll(bodies).toEqual([...texts, 'Хорошо'])
  }
})

test('somebody new in a cabin keeps no text from the others, and reads what is written once he is allowed', async ({
  people,
}) => {
  test.setTimeout(240_000)
  const [anna, boris, vera] = await people('anna', 'boris', 'vera')
  const [her, his, hers] = await Promise.all([anna.opens(), boris.opens(), vera.opens()])
  await Promise.all([signInWithKeys(her, anna), signInWithKeys(his, boris), signInWithKeys(hers, vera)])
  await meet(her, his, [boris])
  await expect(his.getByText('2 / 10 в голосе')).toBeVisible({ timeout: 60_000 })
  for (const page of [her, his]) await showChat(page)

  await giveAccess(her, vera)
  await expect(chatOf(his).getByText(`Вас пока не читают: ${vera.name}`)).toBeVisible()
  await say(his, 'Торт для Веры у меня')
  await expect(textIn(her, 'Торт для Веры у меня')).toBeVisible()

  await enter(hers)
  await hers.getByRole('button', { name: 'Разрешить всем' }).click()
  await showChat(hers)
  await chatOf(his).getByRole('button', { name: 'Проверить участников' }).click()
  await his.getByRole('button', { name: 'Разрешить всем' }).click()
  await expect(chatOf(his).getByText(/^Вас пока не читают/)).toBeHidden()
  await say(his, 'Вера, привет')
  for (const page of [her, hers]) await expect(textIn(page, 'Вера, привет')).toBeVisible()
  await expect(textIn(hers, 'Торт для Веры у меня')).toBeHidden()
})
