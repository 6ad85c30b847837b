/*
 * Measures how far apart two signed-in people hear the same song. Each gets a page in a context of
 * its own, both open one cabin, and the first adds the song. Once both can be heard, the distance
 * is read about once a second, and the readings become two rows: their median and their maximum.
 */
import { expect } from '@playwright/test'
import { addSong, makeCabin, openCabin } from '../e2e/support/cabin'
import { signInWithKeys } from '../e2e/support/signIn'
import { apart, giveSongEar, noiseSong } from '../e2e/support/songEar'
import { serveVoicePage } from '../e2e/support/voiceRoom'
import { WAV_RATE, wavFile } from '../e2e/support/wavFile'
import { meet } from './meeting'
import { limitRow, median, type Row } from './row'

const READINGS = 60
/** The clock of the second one is wrong. */
const AHEAD_MS = 7000

/** Two people in a cabin hear one song. In one room it would echo if they weren't in step. */
export async function together(): Promise<Row[]> {
  const song = noiseSong(150)
  const silence = wavFile(new Float32Array(WAV_RATE))
  const distances = await meet(
    { servePage: serveVoicePage, microphone: silence },
    async ({ people, address, newContext }) => {
      const guests = await Promise.all(
        people.map(async (person, at) => {
          const page = await (await newContext()).newPage()
          // The index is 0 or 1, so the first clock is right and the second is off by 7000 ms.
          await giveSongEar(page, at * AHEAD_MS)
          await page.goto(address)
          await signInWithKeys(page, person)
          return { page, person }
        }),
      )
      const room = await makeCabin(guests)
      for (const guest of guests) await openCabin(guest, room)
      await addSong(guests[0]!, song)

      const pages = guests.map(({ page }) => page)
      // Null means that there is no distance to read yet; the readings begin only after that.
      await expect.poll(() => apart(pages, song), { timeout: 60_000 }).not.toBeNull()
      const heard: number[] = []
      for (let reading = 0; reading < READINGS; reading++) {
        const distance = await apart(pages, song)
        if (distance !== null) heard.push(distance)
        await pages[0]!.waitForTimeout(1000)
      }
      return heard
    },
  )
  // Below 54 of 60 readings it fails, so gaps in the song can't pass for a good median.
  if (distances.length < READINGS * 0.9) throw new Error(`Both heard the song ${distances.length} times of ${READINGS}`)
  const what = "hears a cabin's song with somebody else: how far apart their devices play it, the median of a minute"
  return [
    limitRow(what, median(distances), 'ms', 20),
    limitRow('the farthest that they come apart meanwhile', Math.max(...distances), 'ms', 60),
  ]
}
