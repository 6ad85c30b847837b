import type { Page } from '@playwright/test'
import { type Someone, expect, test } from './support/journey'
import { signInWithKeys } from './support/signIn'
import { giveEars } from './support/hearing'

/** Signs in and opens the chat with the other person. */
async function chatWith(person: Someone, other: Someone): Promise<Page> {
  const page = await person.opens({ viewport: { width: 1280, height: 800 } })
  await signInWithKeys(page, person)
  await giveEars(page)
  await page.getByRole('button', { name: other.name }).first().click()
  return page
}

/** How loud the peer's sound is that the page plays, from 0 to 1. */
const hears = (page: Page): Promise<number> =>
  page.evaluate(() => {
    const player = [...document.querySelectorAll('audio')].find(({ srcObject, paused }) => srcObject && !paused)
    return player ? window.loudest(player.srcObject as MediaStream) : 0
  })

test('Anna calls from the chat, Boris answers, both hear each other and hang up', async ({ people }) => {
  const [anna, boris] = await people('anna', 'boris')
  const [there, here] = await Promise.all([chatWith(anna, boris), chatWith(boris, anna)])
  await there.getByRole('button', { name: 'Позвонить' }).click()
  await expect(there.getByText('Звонок · Звонок…')).toBeVisible()
  await expect(here.getByText('Входящий звонок', { exact: true })).toBeVisible()
  await here.getByRole('button', { name: 'Ответить' }).click()
  for (const page of [there, here]) await expect(page.getByText('Звонок · На линии')).toBeVisible()
  for (const page of [there, here]) expect(await hears(page)).toBeGreaterThan(0.05)
  await there.getByRole('dialog').getByRole('button', { name: 'Положить трубку' }).click()
  for (const page of [there, here]) await expect(page.getByText('Звонок · Разговор окончен')).toBeVisible()
  for (const page of [there, here]) await expect(page.getByRole('button', { name: 'Позвонить' })).toBeVisible()
})
