import { expect, test } from './support/journey'

test('the picture beside the login form moves, and stands still for who wants that', async ({ people }) => {
  const [anna] = await people('anna')
  const page = await anna.opens()
  await expect(page.getByLabel('Логин')).toBeVisible()
  const picture = page.locator('.login-matter')
  const first = await picture.screenshot()
  await expect.poll(async () => first.equals(await picture.screenshot())).toBe(false)

  await page.emulateMedia({ reducedMotion: 'reduce' })
  const still = await picture.screenshot()
  await page.evaluate(async () => {
    for (let frame = 0; frame < 30; frame++) await new Promise(requestAnimationFrame)
  })
  expect(still.equals(await picture.screenshot())).toBe(true)
})
