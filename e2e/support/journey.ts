import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import { test as base, type BrowserContextOptions, type Page } from '@playwright/test'
import { listen, pageFiles } from '../../devshell/pageServer.js'
import { portBlocks } from '../../space/portBlocks.js'
import { domain, startSpace, type Person, type Space } from '../../space/server.js'
import { connectRaw, type RawClient } from './rawClient'

/** Someone with an account of their own, used by one test only. */
export interface Someone extends Person {
  /** The bare address. */
  jid: string
  /** A new browser profile with the page loaded; a second one is a second device. */
  opens(options?: BrowserContextOptions): Promise<Page>
  /** Signs in from outside the browser, to send and see bare XML. */
  connects(resource?: string): Promise<RawClient>
}

interface PerTest {
  /** Makes accounts that are each other's contacts. Names get a number, so that tests never meet. */
  people: (...names: string[]) => Promise<Someone[]>
}

interface PerWorker {
  /** "web": the plain web page. "product": what the shells host; without a bridge it takes itself for Android. */
  build: 'web' | 'product'
  space: Space
  /** Where the built page is served. */
  pageAddress: string
}

/** A journey: real browsers against a local service that this worker has for itself. */
export const test = base.extend<PerTest, PerWorker & { ports: { space: number; page: number } }>({
  build: ['web', { option: true, scope: 'worker' }],

  ports: [
    async ({ build }, provide) => {
      const folder = resolve(build === 'web' ? 'dist-web' : 'dist')
      const page = await listen(pageFiles(folder), portBlocks())
      await provide({ page: page.port, space: page.port + 1 })
      await page.stop()
    },
    { scope: 'worker' },
  ],

  pageAddress: [({ ports }, provide) => provide(`http://localhost:${ports.page}/`), { scope: 'worker' }],

  space: [
    async ({ ports }, provide) => {
      const folder = mkdtempSync(join(tmpdir(), 'space-'))
      const space = await startSpace({ folder, port: ports.space, forTests: true })
      await provide(space)
      await space.stop()
      rmSync(folder, { recursive: true, force: true })
    },
    { scope: 'worker' },
  ],

  launchOptions: [
    async ({ launchOptions, space }, provide) =>
      provide({ ...launchOptions, args: [...(launchOptions.args ?? []), ...space.browserArguments] }),
    { scope: 'worker' },
  ],

  people: async ({ browser, space, pageAddress }, provide, info) => {
    const cleanUp: (() => unknown)[] = []
    await provide(async (...names) => {
      const people = names.map((name) => ({ name: `${name}-${info.workerIndex}-${++madeSoFar}`, password: 'secret' }))
      await space.addPeople(people)
      return people.map((person) => ({
        ...person,
        jid: `${person.name}@${domain}`,
        async opens(options) {
          const context = await browser.newContext({ locale: 'ru-RU', ...options })
          cleanUp.push(() => context.close())
          const page = await context.newPage()
          await page.goto(pageAddress)
          return page
        },
        async connects(resource) {
          const client = await connectRaw(space, person, resource)
          cleanUp.push(() => client.close())
          return client
        },
      }))
    })
    for (const close of cleanUp) await close()
  },
})

let madeSoFar = 0

export { expect } from '@playwright/test'
