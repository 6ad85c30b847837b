import { devices, type Page } from '@playwright/test'
import { differingButtons, goHome } from './support/everyButton'
import { expect, test } from './support/journey'
import { signInWithKeys, untilRemembered } from './support/signIn'

const openChat = (page: Page) =>
  page
    .getByRole('button', { name: /^\S?boris/ })
    .filter({ visible: true })
    .last()
    .click()

/** Each with its way from the chats, step by step. */
const SCREENS = { 'the chats': [], 'a chat': [openChat] }

test('a double press on each button of the chats does what one press does', async ({ people }) => {
  test.setTimeout(600_000)
  const [anna, boris] = await people('anna', 'boris')
  const page = await anna.opens(devices['Pixel 7'])
  await signInWithKeys(page, anna)
  await untilRemembered(page)
  page.setDefaultTimeout(20_000)

  const restart = async () => {
    await page.reload()
    await goHome(page)
    await expect(page.getByRole('button', { name: boris.name }).first()).toBeVisible()
  }
  for (const [name, way] of Object.entries(SCREENS)) {
    await goHome(page)
    const steps = way.map((step) => () => step(page))
    expect.soft(await differingButtons(page, steps, restart), name).toEqual([])
  }
})
