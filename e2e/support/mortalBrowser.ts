import { mkdtempSync, readlinkSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type BrowserContext, chromium, type LaunchOptions, type Page } from '@playwright/test'
import { wholeBrowser } from './browser'
import { worsen } from './conditions'

/** One browser with a profile on the disk, which may die and start again. */
export function mortalBrowser(launchOptions: LaunchOptions, address: string) {
  const profile = mkdtempSync(join(tmpdir(), 'killed-'))
  return {
    async starts(): Promise<{ context: BrowserContext; page: Page }> {
      const context = await chromium.launchPersistentContext(profile, {
        ...launchOptions,
        executablePath: wholeBrowser, // the other one leaves no lock that names its process
        reducedMotion: 'reduce',
      })
      await worsen(context)
      const page = context.pages()[0]!
      await page.goto(address)
      return { context, page }
    },
    async dies(context: BrowserContext): Promise<void> {
      const gone = context.waitForEvent('close')
      process.kill(Number(readlinkSync(join(profile, 'SingletonLock')).split('-').at(-1)), 'SIGKILL')
      await gone
    },
    async ends(context: BrowserContext): Promise<void> {
      await context.close()
      rmSync(profile, { recursive: true, force: true })
    },
  }
}

/** What outlives the browser's death, unlike the last minute of local storage. */
export const recordsOnDisk = (page: Page) =>
  page.evaluate(
    () =>
      new Promise<string>((resolve) => {
        const open = indexedDB.open('tremzorchat-records')
        open.onsuccess = () => {
          const all = open.result.transaction('records').objectStore('records').getAll()
          all.onsuccess = () => resolve(JSON.stringify(all.result))
          open.result.close()
        }
      }),
  )
