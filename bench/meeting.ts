/*
 * Sets up a meeting for two people in one browser: a server with their accounts, a site that
 * serves the page, and a sound file in place of the microphone. The caller's work gets the
 * accounts, the page's address and a way to open separate profiles. Everything is taken down when
 * the work ends, whether it succeeds or throws.
 */
import { mkdtempSync, rmSync, writeFileSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type BrowserContext, chromium } from '@playwright/test'
import { listen } from '../devshell/pageServer'
import { launchOptions } from '../e2e/support/browser'
import { portBlocks } from '../space/portBlocks'
import { domain, namesForBrowser, type Person, startSpace } from '../space/server'

interface Meeting {
  people: readonly (Person & { jid: string })[]
  /** Of the page. */
  address: string
  /** A browser profile for one of them. */
  newContext: () => Promise<BrowserContext>
}

interface Surroundings {
  servePage: () => Promise<{ address: string; stop(): Promise<void> }>
  /** A sound file, from its beginning again and again. */
  microphone: Buffer
}

/** Two people who can reach each other, and whose sound begins without a press. */
export async function meet<T>(
  { servePage, microphone }: Surroundings,
  work: (meeting: Meeting) => Promise<T>,
): Promise<T> {
  const folder = mkdtempSync(join(tmpdir(), 'bench-meeting-'))
  // Held until the end for the sake of its number: the space listens on the next port, so a claim
  // on 5000 puts it on 5001.
  const claim = await listen((_request, response) => response.end(), portBlocks())
  const space = await startSpace({ folder, port: claim.port + 1, forTests: true, turn: true })
  const site = await servePage()
  const sound = join(folder, 'microphone.wav')
  writeFileSync(sound, microphone)
  // The arguments are taken out because a plain spread of the options would let the new list
  // replace them.
  const { args, ...options } = launchOptions()
  const browser = await chromium.launch({
    ...options,
    args: [
      ...args,
      ...namesForBrowser(space.port, { outside: 'cut off' }),
      `--use-file-for-fake-audio-capture=${sound}`,
      '--autoplay-policy=no-user-gesture-required',
    ],
  })
  try {
    const people = ['anna', 'boris'].map((name) => ({ name, password: 'secret', jid: `${name}@${domain}` }))
    await space.addPeople(people)
    // Without this await, the finally block would close the browser while the work is still
    // running.
    return await work({
      people,
      address: site.address,
      newContext: () => browser.newContext({ locale: 'ru-RU', reducedMotion: 'reduce' }),
    })
  } finally {
    await browser.close()
    for (const each of [site, space, claim]) await each.stop()
    // Last, when the browser that plays the sound file and the space that was given this folder
    // have stopped.
    rmSync(folder, { recursive: true, force: true })
  }
}
