import type { Page } from '@playwright/test'
import { expectTogether, giveSongEar, noiseSong, songStart } from './support/songEar'
import { expect, test } from './support/voiceRoom'

const song = noiseSong(40)

/** Plays the song so that it begins at a moment of the machine's clock. */
const playFrom = (page: Page, startAt: number, armAt?: number) =>
  page.evaluate(
    ([start, arm, ahead]) => {
      const track = { id: 'tr1', url: 'https://a.test/a', title: '', artist: '', durationMs: 40_000, by: '' }
      const armed = arm === null ? {} : { armAtLocalMs: arm + ahead }
      window.musicPlayer.setTarget({ room: 'r', track, startAtLocalMs: start + ahead, ...armed })
    },
    [startAt, armAt ?? null, page === late ? 7000 : 0] as const,
  )
let late: Page

test('a song is heard in step on two devices, whatever their clocks and their pace', async ({ people }) => {
  test.setTimeout(240_000)
  const [anna, boris] = await people('anna', 'boris')
  const pages = [await anna.opens(), (late = await boris.opens())]
  await giveSongEar(pages[0]!)
  await giveSongEar(late, 7000)
  for (const page of pages) {
    await page.reload()
    await page.waitForFunction(() => Boolean(window.musicPlayer))
    await page.evaluate(async (file) => {
      const bytes = Uint8Array.from(atob(file), (character) => character.charCodeAt(0))
      const { buffer, tags } = await window.decodeAudio(bytes)
      window.rememberDecodedTrack('tr1', buffer, tags, 1)
    }, song.buffer.toString('base64'))
  }
  const slow = await late.context().newCDPSession(late)
  await slow.send('Emulation.setCPUThrottlingRate', { rate: 4 })
  const begin = Date.now() + 1500
  await Promise.all(pages.map((page) => playFrom(page, begin)))
  await expectTogether(pages, song, 30)
  await expect.poll(async () => Math.abs(((await songStart(late, song)) ?? 0) - begin)).toBeLessThan(40)

  // Into the middle, at once.
  const middle = Date.now() - 20_000
  await Promise.all(pages.map((page) => playFrom(page, middle)))
  await expect.poll(async () => Math.abs(((await songStart(late, song)) ?? 0) - middle)).toBeLessThan(40)
  await expectTogether(pages, song, 30)

  await Promise.all(pages.map((page) => page.evaluate(() => window.musicPlayer.setTarget(null))))
  await expect.poll(() => songStart(late, song)).toBeNull()
})
