import type { Page } from '@playwright/test'
import { expect, test } from './support/journey'
import { signIn } from './support/signIn'

const openChat = (page: Page, name: string) => page.getByRole('button', { name }).first().click()

test('a video note recorded here plays there', async ({ people }) => {
  const [anna, boris] = await people('anna', 'boris')
  const [here, there] = await Promise.all([anna.opens(), boris.opens()])
  await Promise.all([signIn(here, anna), signIn(there, boris)])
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
  await recorder.getByRole('button', { name: 'Включить микрофон' }).click()
  await expect(recorder.getByRole('timer')).toHaveText(/^([2-9]|\d\d)с/)
  await recorder.getByRole('button', { name: 'Отправить' }).click()
  await expect(recorder).toBeHidden()

  await there.getByTitle('Смотреть').click()
  const note = there.locator('video')
  await expect.poll(() => note.evaluate((video: HTMLVideoElement) => video.currentTime)).toBeGreaterThan(1)
  expect(await note.evaluate((video: HTMLVideoElement) => video.videoHeight)).toBe(720)
})
