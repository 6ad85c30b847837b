import { devices, type Page } from '@playwright/test'
import { hold, middleOf, pinch, pressSlowly, swipe, tap, touch } from './support/fingers'
import { expect, test } from './support/journey'
import { giveKeyboard, waitForKeyboard } from './support/keyboard'
import { message } from './support/messages'
import { signInWithKeys } from './support/signIn'

const phone = devices['Pixel 7']

const press = (page: Page, name: string) => tap(page, page.getByRole('button', { name }).first())

async function write(page: Page, text: string): Promise<void> {
  await page.getByLabel('Сообщение', { exact: true }).fill(text)
  await press(page, 'Отправить')
}

test('a thumb that scrolls, slips or is taken away changes and sends nothing', async ({ people }) => {
  const [anna] = await people('anna')
  const page = await anna.opens(phone)
  await signInWithKeys(page, anna)
  await press(page, 'Избранное')
  const field = page.getByLabel('Сообщение', { exact: true })
  await expect(field).toBeVisible()
  const frames = () => new Promise((done) => requestAnimationFrame(() => requestAnimationFrame(done)))
  await page.evaluate(frames)
  await expect(field).not.toBeFocused() // its keyboard would cover what is new
  await write(page, Array.from({ length: 40 }, (_, line) => `Строка ${line}`).join('\n'))
  await expect(message(page, 'Строка 39')).toBeVisible()

  const microphone = page.getByRole('button', { name: 'Голосовое', exact: true })
  const hint = page.locator('.recording-hint')
  const speak = async () => {
    const place = await middleOf(microphone)
    await page.waitForTimeout(500) // else it would be the second half of the press before
    await touch(page, 'touchStart', place)
    await expect(page.locator('.recording time')).toHaveText('0:02')
    return place
  }
  const players = page.getByRole('button', { name: 'Слушать' })
  await speak()
  await touch(page, 'touchEnd')
  await expect(players).toHaveCount(1)

  const [x, y] = await speak()
  for (const way of [20, 40, 60]) await touch(page, 'touchMove', [x - way, y])
  await expect(hint).toHaveText('← отпустите – отмена')
  await touch(page, 'touchEnd')
  await expect(hint).toBeHidden()

  await speak()
  await touch(page, 'touchCancel')
  await expect(hint).toContainText('руки свободны')
  await press(page, 'Отменить')
  await expect(hint).toBeHidden()

  const slider = page.getByRole('log').getByRole('slider', { name: 'Позиция' })
  await slider.evaluate((element) => {
    const seen = new Set([element.ariaValueText])
    Object.assign(window, { seen })
    new MutationObserver(() => seen.add(element.ariaValueText)).observe(element, { attributes: true })
  })
  const seen = () => page.evaluate(() => [...(window as unknown as { seen: Set<string> }).seen])
  const before = (await slider.boundingBox())!.y
  await swipe(page, slider, [8, 200])
  await expect.poll(async () => (await slider.boundingBox())!.y).toBeGreaterThan(before + 100)
  expect(await seen()).toEqual(['0:00'])
  await swipe(page, slider, [60, 10])
  await expect(slider).not.toHaveValue('0')

  await write(page, 'Всё')
  await expect(message(page, 'Всё')).toBeVisible()
  await expect(players).toHaveCount(1)
})

test('a phone keeps the chats, the place in a voice message and the caret in reach, and two fingers enlarge', async ({
  people,
}) => {
  const [anna] = await people('anna')
  const page = await anna.opens(phone)
  await page.addInitScript(giveKeyboard)
  await page.reload()
  await signInWithKeys(page, anna)
  const saved = page.getByRole('button', { name: 'Избранное' })
  await tap(page, saved)
  await touch(page, 'touchStart', await middleOf(page.getByRole('button', { name: 'Голосовое', exact: true })))
  await expect(page.locator('.recording time')).toHaveText('0:04')
  await touch(page, 'touchEnd')
  const place = page.getByRole('log').getByRole('slider', { name: 'Позиция' })
  await swipe(page, place, [40, 0])
  const before = await place.inputValue()
  expect(Number(before)).toBeGreaterThan(1)

  await page.goBack()
  for (const back of [() => page.goBack(), () => press(page, 'Чаты')]) {
    await page.getByRole('searchbox').fill('нет такого')
    await expect(saved).toBeHidden()
    await back()
    await expect(saved).toBeVisible()
  }
  await tap(page, saved)
  await expect(place).toHaveValue(before)

  const field = page.getByLabel('Сообщение', { exact: true })
  await field.fill(Array.from({ length: 20 }, (_, line) => `Строка ${line}`).join('\n'))
  await field.blur()
  const height = () => field.evaluate((element) => element.clientHeight)
  await expect.poll(height).toBe(150)
  await field.focus()
  await expect.poll(height).toBeLessThan(150) // beside the keyboard
  const below = () => field.evaluate((element) => element.scrollHeight - element.scrollTop - element.clientHeight)
  await expect.poll(below).toBeLessThan(10)
  await press(page, 'Отправить')

  await tap(page, field)
  await waitForKeyboard(page)
  await hold(page, message(page, 'Строка 19'), 700, { takenAway: true }) // as a long press ends, without a click
  const behindKeyboard = () =>
    page.getByRole('menu').evaluate((menu) => menu.getBoundingClientRect().bottom - visualViewport!.height)
  await expect.poll(behindKeyboard).toBeLessThan(1)
  await page.waitForTimeout(500) // else it would be the second half of the hold
  await tap(page, page.getByRole('menuitem', { name: 'Копировать' }))
  await expect(page.getByRole('menu')).toBeHidden()
  await expect(field).toBeFocused()

  await pinch(page, message(page, 'Строка 19'), 60, 200)
  await expect.poll(() => page.evaluate(() => visualViewport!.scale)).toBeGreaterThan(1)
})

test('a microphone that opens after the finger has gone records nothing', async ({ people }) => {
  const [anna] = await people('anna')
  const page = await anna.opens(phone)
  await page.addInitScript(() => {
    const open = navigator.mediaDevices.getUserMedia.bind(navigator.mediaDevices)
    navigator.mediaDevices.getUserMedia = async (wishes) => {
      document.title = 'microphone asked'
      await new Promise((done) => addEventListener('pointerup', done, { once: true })) // the headset only wakes up
      const stream = await open(wishes)
      document.title = 'microphone open'
      return stream
    }
  })
  await page.reload()
  await signInWithKeys(page, anna)
  await tap(page, page.getByRole('button', { name: 'Избранное' }))
  await touch(page, 'touchStart', await middleOf(page.getByRole('button', { name: 'Голосовое', exact: true })))
  await expect(page).toHaveTitle('microphone asked')
  await touch(page, 'touchEnd')
  await expect(page).toHaveTitle('microphone open')
  await page.getByLabel('Сообщение', { exact: true }).fill('Пишу дальше')
  await expect(page.locator('.recording')).toBeHidden()
})

test('a thumb that rests or slips on «Отправить» sends once, and one that rests on a text opens its menu', async ({
  people,
}) => {
  const [anna] = await people('anna')
  const page = await anna.opens(phone)
  await signInWithKeys(page, anna)
  await press(page, 'Избранное')
  const send = page.getByRole('button', { name: 'Отправить' })
  for (const [text, ms, slip] of [
    ['Долго', 900, 0],
    ['Мимо', 200, 14],
  ] as const) {
    await page.getByLabel('Сообщение', { exact: true }).fill(text)
    await page.waitForTimeout(500) // else it would be the second half of the press before
    await pressSlowly(page, send, ms, [slip, 0])
    await expect(message(page, text)).toHaveCount(1)
    await expect(send).toBeHidden()
  }
  await pressSlowly(page, message(page, 'Долго'), 900)
  await expect(page.getByRole('menuitem', { name: 'Копировать' })).toBeVisible()
  await expect(page.locator('.composer-reply')).toBeHidden()
})
