import type { Locator, Page } from '@playwright/test'
import { expect, test } from './support/journey'
import { signIn } from './support/signIn'

/** Whatever moves would have moved by then. */
const letFramesPass = (page: Page) =>
  page.evaluate(async () => {
    for (let frame = 0; frame < 30; frame++) await new Promise(requestAnimationFrame)
  })

async function moves(page: Page, picture: Page | Locator = page): Promise<boolean> {
  const first = await picture.screenshot()
  await letFramesPass(page)
  return !first.equals(await picture.screenshot())
}

test('the picture beside the login form moves, and stands still for who wants that', async ({ people }) => {
  const [anna] = await people('anna')
  const page = await anna.opens({ reducedMotion: 'no-preference' })
  await expect(page.getByLabel('Логин')).toBeVisible()
  const picture = page.locator('.login-matter')
  await expect.poll(() => moves(page, picture)).toBe(true)

  await page.emulateMedia({ reducedMotion: 'reduce' })
  await expect.poll(() => moves(page, picture)).toBe(false)
})

test('nothing moves once motion is switched off, nor while the window is hidden', async ({ people }) => {
  const [anna] = await people('anna')
  const { page, shell } = await anna.opensDesktop({
    reducedMotion: 'no-preference',
    viewport: { width: 900, height: 560 },
  })
  await signIn(page, anna)
  await page.getByRole('button', { name: 'Паспорт' }).click()
  const eventually = () => expect.poll(() => moves(page), { timeout: 40_000 })
  const choose = async (motion: string) => {
    await page.getByRole('button', { name: 'Параметры' }).click()
    await page.getByRole('button', { name: 'Облик' }).click()
    await page.getByRole('radio', { name: motion }).check()
    await page.getByRole('button', { name: 'Закрыть', exact: true }).click()
  }

  await choose('Выкл.')
  await eventually().toBe(false)
  await choose('Полные')
  await page.locator('.passport-stage').scrollIntoViewIfNeeded()
  await expect(page.locator('.passport-stage')).toHaveAttribute('data-running', 'true')
  await eventually().toBe(true)
  shell.tell('windowMode', 'hidden')
  await eventually().toBe(false)
})

test('beside an open chat little moves, and only for who watches', async ({ people }) => {
  const [anna, boris] = await people('anna', 'boris')
  const { page, shell } = await anna.opensDesktop({ reducedMotion: 'no-preference' })
  await signIn(page, anna)
  await page.getByRole('button', { name: boris.name }).click()
  const [saying, liquid] = [page.locator('.hint'), page.locator('.liquid canvas')]
  const moving = async () => [await moves(page, saying), await moves(page, liquid)]
  const eventually = () => expect.poll(moving, { timeout: 40_000 })

  await eventually().toEqual([true, true])
  shell.tell('windowMode', 'hidden')
  await eventually().toEqual([false, false])
  shell.tell('windowMode', 'shown')
  await eventually().toEqual([true, true])
  await page.emulateMedia({ reducedMotion: 'reduce' })
  await eventually().toEqual([false, false])
})

test('the dots of texts that wait step together, however late each was written', async ({ people }) => {
  const [anna, boris] = await people('anna', 'boris') // he has no keys yet
  const page = await anna.opens({ reducedMotion: 'no-preference' })
  await signIn(page, anna)
  await page.getByRole('button', { name: boris.name }).click()
  const write = async (text: string) => {
    await page.getByLabel('Сообщение', { exact: true }).fill(text)
    await page.keyboard.press('Enter')
  }
  await write('Ты где?')
  await expect(page.getByRole('dialog')).toBeVisible()
  await page.keyboard.press('Escape')
  await write('Я уже здесь')

  const dots = page.locator('.delivery-slow')
  await expect(dots).toHaveCount(3) // the list of chats has one too
  const begun = () =>
    dots.evaluateAll((circles) => circles.map((circle) => circle.getAnimations().map(({ startTime }) => startTime)))
  await expect.poll(begun).toEqual([[0], [0], [0]])
  await expect.poll(() => moves(page, dots.first())).toBe(true)
})
