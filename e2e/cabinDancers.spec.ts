import { playSong, SONG_RATE } from '@/dancer/testing/songs'
import { createCabin, openSection, rowOf, says } from './support/cabinScreens'
import { expect, test } from './support/journey'
import { signInWithKeys } from './support/signIn'
import { wavFile } from './support/wavFile'

test('whoever is in voice dances to what the cabin plays', async ({ people }) => {
  test.setTimeout(300_000)
  const [anna] = await people('anna')
  const page = await anna.opens({ viewport: { width: 1280, height: 800 } })
  await signInWithKeys(page, anna)
  await openSection(page)
  await createCabin(page, 'Танцпол')
  await rowOf(page, 'Танцпол').click()
  await says(page, '1 / 10 в голосе')
  await page.getByRole('button', { name: 'TREsic', exact: true }).click()
  const song = {
    name: 'Дом.wav',
    mimeType: 'audio/wav',
    buffer: wavFile(playSong({ kind: 'house', bpm: 118, from: 0, seconds: 40 }), SONG_RATE),
  }
  await page.getByLabel('Файл с устройства').setInputFiles(song)

  const stage = page.locator('canvas.cabin-dancer')
  await says(page, 'Танец по звуку · Грув')
  await expect(stage).toBeVisible()

  await page.getByRole('button', { name: 'Пауза' }).click()
  await expect(stage).toHaveCount(0)
  await page.getByRole('button', { name: 'Играть' }).click()
  await expect(stage).toBeVisible()
})
