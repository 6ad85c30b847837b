import { expect } from '@playwright/test'
import type { Space } from '../../space/server'
import { addSong, gatherInCabin } from './cabin'
import type { Visitor } from './journey'
import { expectTogether, giveSongEar, noiseSong } from './songEar'
import { expectAllHear, type Member } from './voiceRoom'

/** People talk in a cabin while a song plays; the server stops and starts, and nobody presses anything. */
export async function talkOverRestart(people: readonly Visitor[], space: Space): Promise<Member[]> {
  const { room, members } = await gatherInCabin(people, async (page) => {
    await giveSongEar(page)
    await page.reload()
  })
  // With a PIN, as every cabin of the form: the return is quicker then, and may overtake the voice.
  for (const { page } of members)
    await page.evaluate((where) => window.cabinSession.open(where, 'Гостиная', '4729'), room)
  await expectAllHear(members)
  const song = noiseSong(240)
  await addSong(members[0]!, song)
  const pages = members.map(({ page }) => page)
  await expectTogether(pages, song, 100, 90_000)

  await space.restart(9000)
  for (const { page } of members)
    await expect.poll(() => page.evaluate(() => window.voice.reconnecting), { timeout: 30_000 }).toBe(false)
  await expectAllHear(members)
  await expectTogether(pages, song, 100, 90_000)
  return members
}
