import { devices } from '@playwright/test'
import { differingButtons } from './support/everyButton'
import { expect, test } from './support/journey'
import { signInWithKeys, untilRemembered } from './support/signIn'

const SCREENS = [
  { name: 'the chats on a phone', phone: true, chat: false },
  { name: 'a chat on a phone', phone: true, chat: true },
]
for (const { name, phone, chat } of SCREENS)
  test(`each button of ${name} does at a double press what it does at one`, async ({ people }) => {
    test.setTimeout(600_000)
    const [anna, boris] = await people('anna', 'boris')
    const page = await anna.opens(phone ? devices['Pixel 7'] : {})
    await signInWithKeys(page, anna)
    await untilRemembered(page)

    const row = page.getByRole('button', { name: boris.name }).first()
    const comeBack = async () => {
      for (const hidden of await page.getByRole('button', { name: /^Показать (разделы|список)/ }).all())
        await hidden.click()
      await page.reload() // what is hidden would stay so
      await expect(row).toBeVisible()
      if (chat) await row.click()
    }
    expect(await differingButtons(page, phone, comeBack)).toEqual([])
  })
