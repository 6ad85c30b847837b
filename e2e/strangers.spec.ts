import type { Page } from '@playwright/test'
import { expect, type Someone, test } from './support/journey'
import { signInWithKeys } from './support/signIn'

test.use({ oldClients: false }) // it would open everybody's keys

async function opens(person: Someone): Promise<Page> {
  const page = await person.opens()
  await signInWithKeys(page, person)
  return page
}

async function enterGroup(page: Page, name: string): Promise<void> {
  await page.getByRole('button', { name: 'Меню: новый разговор, группа, архив' }).click()
  await page.getByRole('menuitem', { name: 'Создать канал или чат' }).click()
  await page.getByPlaceholder('Название группы').fill(name)
  await page.getByRole('button', { name: 'Создать', exact: true }).click()
  await expect(page.getByRole('region', { name })).toBeVisible()
  // Comes whenever somebody new is there.
  const allow = page.getByRole('button', { name: 'Разрешить всем' })
  await page.addLocatorHandler(allow, (button) => button.click(), { noWaitAfter: true })
}

async function write(page: Page, text: string): Promise<void> {
  await page.getByLabel('Сообщение', { exact: true }).fill(text)
  await page.getByLabel('Сообщение', { exact: true }).press('Enter')
}

test('people who only have a friend in common read each other in his group', async ({ people, space }) => {
  const [anna, boris] = await people('anna', 'boris')
  const [vera] = await people('vera')
  await space.addPeople([anna, vera])
  const name = `Подъезд ${anna.name}`
  const members = [anna, boris, vera]
  const pages = await Promise.all(members.map(opens))
  for (const page of pages) await enterGroup(page, name)
  for (const [i, page] of pages.entries()) {
    await write(page, `Пишет ${members[i]!.name}`)
    for (const reader of pages)
      await expect(reader.getByRole('region', { name }).getByText(`Пишет ${members[i]!.name}`)).toBeVisible()
  }
})
