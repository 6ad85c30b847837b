import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { chromium } from '@playwright/test'
import { domain, namesForBrowser, type Space, startSpace } from '../../space/server'
import { launchOptions } from './browser'
import { openProfile, type Visitor } from './journey'
import { connectRaw } from './rawClient'
import { serveVoicePage } from './voiceRoom'

/** On a busy machine a page may take its time. */
const PATIENCE_MS = 180_000

/** A browser has 50 outputs for sound, and everybody who talks takes several. */
const TALKERS_PER_BROWSER = 4

export interface VoiceCast {
  people: Visitor[]
  space: Space
  stop(): Promise<void>
}

/** People who may talk to each other, for what runs outside of journeys: with a service and browsers of their own. */
export async function startVoiceCast(names: readonly string[]): Promise<VoiceCast> {
  const page = await serveVoicePage()
  const folder = mkdtempSync(join(tmpdir(), 'space-'))
  // Whoever serves a page has the ports behind it too.
  const space = await startSpace({ folder, port: Number(new URL(page.address).port) + 1, forTests: true, turn: true })
  const { args, ...options } = launchOptions()
  const browsers = await Promise.all(
    Array.from({ length: Math.ceil(names.length / TALKERS_PER_BROWSER) }, () =>
      // Without a graphics card, its imitation costs more than the voices do.
      chromium.launch({
        ...options,
        args: [...args, '--disable-gpu', ...namesForBrowser(space.port, { outside: 'cut off' })],
      }),
    ),
  )
  const accounts = names.map((name) => ({ name, password: 'secret' }))
  await space.addPeople(accounts)
  return {
    space,
    people: accounts.map((account, at) => ({
      ...account,
      jid: `${account.name}@${domain}`,
      opens: (profile) =>
        openProfile(browsers[Math.floor(at / TALKERS_PER_BROWSER)]!, page.address, {
          ...profile,
          patienceMs: PATIENCE_MS,
        }),
      connects: (resource) => connectRaw(space, account, resource),
    })),
    async stop() {
      await Promise.all(browsers.map((browser) => browser.close()))
      await space.stop()
      await page.stop()
      rmSync(folder, { recursive: true, force: true })
    },
  }
}
