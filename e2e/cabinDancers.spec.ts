import { playSong, SONG_RATE } from '@/dancer/testing/songs'
import { addSong, gatherInCabin, openCabin, showCabin } from './support/cabin'
import { says } from './support/cabinScreens'
import { expect, type Member, test } from './support/voiceRoom'
import { wavFile } from './support/wavFile'

/** Whose figures the stage is told to draw: on the picture their names are a few pixels high. */
const noteDancers = ({ page }: Member) =>
  page.evaluate(() => {
    const tell = Reflect.get(Worker.prototype, 'postMessage') as (...news: unknown[]) => void
    Worker.prototype.postMessage = function (this: Worker, ...news: unknown[]) {
      const { names } = (news[0] ?? {}) as { names?: string[] }
      if (names) Object.assign(window, { dancers: names })
      Reflect.apply(tell, this, news)
    }
  })
const dancersOf = ({ page }: Member) => page.evaluate(() => (window as { dancers?: string[] }).dancers)

test('everybody in voice dances to what the cabin plays, on all pages', async ({ people }) => {
  test.setTimeout(400_000)
  const { room, members } = await gatherInCabin(await people('vera', 'anna', 'boris'))
  const [host, guest] = members as [Member, Member, Member]
  for (const member of members) {
    await noteDancers(member)
    await openCabin(member, room)
    await showCabin(member)
  }
  for (const { page } of members) await expect(page.getByText('3 / 10 в голосе')).toBeVisible({ timeout: 60_000 })

  const song = playSong({ kind: 'house', bpm: 125, from: 0, seconds: 90 })
  await addSong(host, { name: 'Дом.wav', buffer: wavFile(song, SONG_RATE) })
  const byName = members.map(({ nick }) => nick).toSorted()
  for (const member of members) {
    await expect(member.page.locator('.cabin-dancer')).toBeVisible({ timeout: 30_000 })
    expect(await dancersOf(member)).toEqual(byName)
    await member.page.getByRole('button', { name: 'TREsic', exact: true }).click()
    await says(member.page, 'Танец по звуку · Грув')
  }

  // Whoever doesn't want to hear the song sees them dance to it all the same, however often it begins anew.
  const { page } = guest
  await page.emulateMedia({ reducedMotion: 'no-preference' })
  await page.evaluate(() => {
    window.music.setMusicVolume(0)
    window.ear = window.createDanceReader()
  })
  await host.page.evaluate(async () => {
    for (let start = 0; start < 10; start++) {
      await window.music.controls.play(0)
      await new Promise((resolve) => setTimeout(resolve, 300))
    }
  })
  const level = () => page.evaluate(() => window.ear.read(true)?.level ?? 0)
  await expect.poll(level, { timeout: 60_000 }).toBeGreaterThan(0.003)
  await expect(page.locator('.cabin-dancer')).toBeVisible()

  await host.page.getByRole('button', { name: 'Пауза' }).click()
  for (const member of members) await expect(member.page.locator('.cabin-dancer')).toHaveCount(0, { timeout: 30_000 })
})
