import { devices } from '@playwright/test'
import { createCabin, openSection } from './support/cabinScreens'
import { swipe, tap } from './support/fingers'
import { expect, test } from './support/journey'
import { giveKeyboard, waitForKeyboard } from './support/keyboard'
import { signInWithKeys } from './support/signIn'
import { noiseSong } from './support/songEar'

test('on a phone, what one presses in a cabin beside the keyboard is pressed, a camera goes off from anywhere, and a thumb that scrolls past moves no song', async ({
  people,
}) => {
  const [anna] = await people('anna')
  const page = await anna.opens(devices['Pixel 7'])
  await page.addInitScript(giveKeyboard)
  await page.reload()
  await signInWithKeys(page, anna)
  await openSection(page)
  await createCabin(page, 'Гостиная')
  const press = (name: string | RegExp) => tap(page, page.getByRole('button', { name }).first())
  await press(/^Открыть каюту/)

  await press(/^Чат каюты/)
  await tap(page, page.getByLabel('Сообщение', { exact: true }))
  await waitForKeyboard(page)
  await tap(page, page.getByTitle('Выключить микрофон'))
  await expect(page.getByTitle('Включить микрофон')).toBeVisible()
  await expect(page.locator('body.kb-open')).toHaveCount(0)
  await press('Скрыть чат каюты')

  const camera = page.getByRole('button', { name: 'Камера', exact: true })
  const cameraPlace = await camera.boundingBox()
  await press(/^Камера$/)
  await expect(page.getByRole('button', { name: 'Другая камера' })).toBeVisible()
  expect(await camera.boundingBox()).toEqual(cameraPlace) // whoever presses there again isn't shown any more
  await press(/^Чаты/)
  await press('Выключить камеру')
  await expect(page.getByRole('button', { name: 'Выключить камеру' })).toHaveCount(0)
  await press(/^Открыть каюту/)
  await expect(camera).toHaveAttribute('aria-pressed', 'false')

  await press('TREsic')
  const { name, buffer } = noiseSong(60)
  await page
    .getByRole('dialog', { name: 'TREsic' })
    .locator('input[type=file]')
    .setInputFiles({ name, buffer, mimeType: 'audio/wav' })
  const place = page.getByRole('slider', { name: 'Позиция трека' })
  for (const [way, later] of [
    [-100, /^0:1[5-9]/],
    [100, /^0:5/],
  ] as const) {
    const before = await place.getAttribute('aria-valuetext')
    await swipe(page, place, [5, -100])
    expect((await place.getAttribute('aria-valuetext'))!.slice(0, 3)).toBe(before!.slice(0, 3))
    await swipe(page, place, [way, 5])
    await expect(place).toHaveAttribute('aria-valuetext', later) // it plays on from there
  }
})
