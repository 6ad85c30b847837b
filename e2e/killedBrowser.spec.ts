import type { Page } from '@playwright/test'
import { confirmDevices } from './support/devices'
import { expect, test } from './support/journey'
import { mortalBrowser, recordsOnDisk } from './support/mortalBrowser'
import { signIn, untilRemembered } from './support/signIn'

const texts = ['один', 'два', 'три', 'четыре', 'пять']

test.slow() // four starts of a browser

test('texts written without a line outlive the death of the browser, and each goes out once; the next one goes on', async ({
  people,
  launchOptions,
  pageAddress,
}) => {
  const [anna, boris] = await people('anna', 'boris')
  const there = await boris.opens()
  await signIn(there, boris)
  await there.getByRole('button', { name: anna.name }).click()

  const browser = mortalBrowser(launchOptions, pageAddress)
  const field = (page: Page) => page.getByRole('textbox', { name: 'Сообщение', exact: true })
  const writes = async (page: Page, text: string) => {
    await field(page).fill(text)
    await page.keyboard.press('Enter')
  }

  const first = await browser.starts()
  await signIn(first.page, anna)
  await untilRemembered(first.page)
  await first.page.getByRole('button', { name: boris.name }).click()
  await writes(first.page, 'при связи')
  await confirmDevices(first.page)
  await expect(there.getByRole('region', { name: anna.name }).getByText('при связи')).toBeVisible()
  await first.context.close() // now the login and the confirmation are on the disk

  const { context, page } = await browser.starts()
  await page.getByRole('button', { name: boris.name }).click()
  await context.setOffline(true)
  for (const text of texts) await writes(page, text)
  await expect(page.getByRole('region', { name: boris.name }).getByText('пять')).toBeVisible()
  await expect.poll(() => recordsOnDisk(page)).toContain('пять')
  await field(page).fill('и ещё не всё')
  await expect.poll(() => recordsOnDisk(page)).toContain('"sealed"') // unlike what was said, it has no other place
  await browser.dies(context)

  const again = await browser.starts()
  const chat = there.getByRole('region', { name: anna.name })
  for (const text of texts) await expect(chat.getByText(text, { exact: true })).toHaveCount(1)
  await again.page.getByRole('button', { name: boris.name }).click()
  for (const text of texts)
    await expect(again.page.getByRole('region', { name: boris.name }).getByText(text, { exact: true })).toHaveCount(1)
  await expect(field(again.page)).toHaveValue('и ещё не всё')
  await browser.ends(again.context)
})
