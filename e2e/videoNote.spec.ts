import type { Page } from '@playwright/test'
import { expect, test } from './support/journey'
import { signInWithKeys } from './support/signIn'

const openChat = (page: Page, name: string) => page.getByRole('button', { name }).first().click()

test('a video note recorded here plays there', async ({ people }) => {
  const [anna, boris] = await people('anna', 'boris')
  const [here, there] = await Promise.all([anna.opens(), boris.opens()])
  await Promise.all([signInWithKeys(here, anna), signInWithKeys(there, boris)])
  await openChat(here, boris.name)
  await openChat(there, anna.name)

  await here.getByTitle('Кака: записать видео-ноту').click()
  const recorder = here.getByRole('dialog', { name: 'Кака' })
  await recorder.getByRole('button', { name: 'Поменять камеру' }).click()
  await recorder.getByRole('button', { name: 'Не зеркалить превью' }).click()
  await recorder.getByRole('button', { name: 'Запись' }).click()
  // What changes the sound or the picture now must not end the recording.
  await recorder.getByRole('button', { name: 'Выключить микрофон' }).click()
  await recorder.getByRole('button', { name: 'Поменять камеру' }).click()
  await expect(recorder.getByText('Во время записи камеру поменять нельзя.')).toBeVisible()
  await recorder.getByRole('button', { name: 'Пауза' }).click()
  await recorder.getByRole('button', { name: 'Продолжить' }).click()
  await recorder.getByRole('button', { name: 'Отмена' }).click() // a slip, right below «Отправить»
  await here.getByRole('dialog', { name: 'Подтверждение' }).getByRole('button', { name: 'Отмена' }).click()
  await recorder.getByRole('button', { name: 'Продолжить' }).click()
  await recorder.getByRole('button', { name: 'Включить микрофон' }).click()
  await expect(recorder.getByRole('timer')).toHaveText(/^([2-9]|\d\d)с/)
  await recorder.getByRole('button', { name: 'Отправить' }).click()
  await expect(recorder).toBeHidden()

  await there.getByTitle('Смотреть').click()
  const note = there.locator('video')
  await expect.poll(() => note.evaluate((video: HTMLVideoElement) => video.currentTime)).toBeGreaterThan(1)
  expect(await note.evaluate((video: HTMLVideoElement) => video.videoHeight)).toBe(720)

  // A recording tells nobody how long it is; the larger view finds out, and hands its place back to the bubble.
  await there.getByTitle('Пауза').click()
  await there.getByRole('button', { name: 'Открыть больше' }).click()
  const place = there.getByRole('slider', { name: 'Перемотка' })
  const length = () =>
    there
      .getByRole('dialog')
      .locator('video')
      .evaluate((video: HTMLVideoElement) => video.duration)
  await expect.poll(async () => Number(await place.getAttribute('max')) - (await length())).toBe(0)
  await place.fill('0.5')
  await there.keyboard.press('Escape')
  await expect.poll(() => note.evaluate((video: HTMLVideoElement) => video.currentTime)).toBe(0.5)
})
