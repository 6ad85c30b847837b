import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import { type BrowserContext, chromium } from '@playwright/test'
import { listen, pageFiles } from '../devshell/pageServer'
import { launchOptions } from '../e2e/support/browser'
import { portBlocks } from '../space/portBlocks'
import { namesForBrowser, type Space, startSpace } from '../space/server'

/** A service of its own, and browsers that reach it. */
export interface World {
  space: Space
  /** Where the page is served. */
  address: string
  newProfile(): Promise<BrowserContext>
  /** Stops the server and starts it again with all that it stored. */
  restartSpace(): Promise<void>
  end(): Promise<void>
}

export async function createWorld(): Promise<World> {
  const folder = mkdtempSync(join(tmpdir(), 'soak-'))
  const site = await listen(pageFiles(resolve('dist-web')), portBlocks())
  const start = () => startSpace({ folder, port: site.port + 1, forTests: true })
  let space = await start()
  const { args, ...options } = launchOptions()
  const browser = await chromium.launch({
    ...options,
    args: [...args, ...namesForBrowser(space.port, { outside: 'cut off' })],
  })
  return {
    get space() {
      return space
    },
    address: `http://localhost:${site.port}/`,
    newProfile: () => browser.newContext({ locale: 'ru-RU', reducedMotion: 'reduce' }),
    async restartSpace() {
      await space.stop()
      space = await start()
    },
    async end() {
      await browser.close()
      await space.stop()
      await site.stop()
      rmSync(folder, { recursive: true, force: true })
    },
  }
}
