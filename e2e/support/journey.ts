import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join, resolve } from 'node:path'
import { test as base, type Browser, type BrowserContextOptions, type Page } from '@playwright/test'
import { listen, pageFiles } from '../../devshell/pageServer'
import { startDevShell, type DevShell } from '../../devshell/server'
import { portBlocks } from '../../space/portBlocks'
import { domain, namesForBrowser, startSpace, type Person, type Space } from '../../space/server'
import { pageBrowser } from './browser'
import { lineTo, worsen } from './conditions'
import { connectRaw, type RawClient } from './rawClient'
import { digTunnel, type Tunnel } from './tunnel'
import { lookBetweenPresses, rememberLastClick } from './unhurried'

/** Someone with an account of their own, used by one test only. */
export interface Someone extends Person {
  /** The bare address. */
  jid: string
  /** A new browser profile with the page loaded; a second one is a second device. */
  opens(options?: BrowserContextOptions): Promise<Page>
  /** The program in the desktop shell: the page, and the shell's events and files. */
  opensDesktop(options?: BrowserContextOptions): Promise<{ page: Page; shell: DevShell }>
  /** Signs in from outside the browser, to send and see bare XML. */
  connects(resource?: string): Promise<RawClient>
}

/** Somebody who is only met in his browser. */
export type Visitor = Omit<Someone, 'opensDesktop'>

interface PerTest {
  /** Whether the program reminds of missing permissions, as it does at every first start. */
  reminders: boolean
  /** Makes accounts that are each other's contacts. Names get a number, so that tests never meet. */
  people: <N extends string[]>(...names: N) => Promise<{ [K in keyof N]: Someone }>
  /** For whoever opens the page with `tunnel.way`. */
  tunnel: Tunnel
}

interface PerWorker {
  /** "web": the plain web page. "product": what the shells host; without a bridge it takes itself for Android. */
  build: 'web' | 'product'
  /** The largest file that the server takes, where it isn't the usual one. */
  fileLimit: number | undefined
  /** False: the server does nothing for old programs, as in life. */
  oldClients: boolean
  /** Whether the server decides which of an account's devices has the voice. */
  voiceOwner: boolean
  /** False: it knows nothing of cabins and levels, as a stock server. */
  cabins: boolean
  /** True: in the browser as users have it. The quicker one forgets the ids of devices with each load. */
  wholeBrowser: boolean
  space: Space
  /** The space's port as pages reach it. */
  portForPages: number
  /** Where the built page is served. */
  pageAddress: string
}

/** This worker's own. */
interface Ports {
  page: number
  space: number
  shells: number[]
}

/** A journey: real browsers against a local service that this worker has for itself. */
export const test = base.extend<PerTest, PerWorker & { ports: Ports }>({
  build: ['web', { option: true, scope: 'worker' }],
  fileLimit: [undefined, { option: true, scope: 'worker' }],
  oldClients: [true, { option: true, scope: 'worker' }],
  voiceOwner: [false, { option: true, scope: 'worker' }],
  cabins: [true, { option: true, scope: 'worker' }],
  wholeBrowser: [false, { option: true, scope: 'worker' }],

  ports: [
    async ({ build }, provide) => {
      const folder = resolve(build === 'web' ? 'dist-web' : 'dist')
      const page = await listen(pageFiles(folder), portBlocks())
      await provide({ page: page.port, space: page.port + 1, shells: [6, 7, 8, 9].map((n) => page.port + n) })
      await page.stop()
    },
    { scope: 'worker' },
  ],

  pageAddress: [({ ports }, provide) => provide(`http://localhost:${ports.page}/`), { scope: 'worker' }],

  space: [
    async ({ ports, fileLimit, oldClients, voiceOwner, cabins }, provide) => {
      const folder = mkdtempSync(join(tmpdir(), 'space-'))
      const options = { forTests: true, fileLimit, oldClients, voiceOwner, cabins, evolution: cabins, turn: true }
      const space = await startSpace({ folder, port: ports.space, ...options })
      await provide(space)
      await space.stop()
      rmSync(folder, { recursive: true, force: true })
    },
    { scope: 'worker' },
  ],

  portForPages: [
    async ({ space }, provide) => {
      const line = await lineTo(space.port + 2)
      await provide(line.port - 2)
      line.stop()
    },
    { scope: 'worker' },
  ],

  launchOptions: [
    async ({ launchOptions, portForPages, wholeBrowser }, provide) =>
      provide({
        ...launchOptions,
        ...(!wholeBrowser && { executablePath: pageBrowser }),
        args: [...(launchOptions.args ?? []), ...namesForBrowser(portForPages, { outside: 'cut off' })],
      }),
    { scope: 'worker' },
  ],

  reminders: [false, { option: true }],

  tunnel: async ({ portForPages }, provide) => {
    const tunnel = await digTunnel(portForPages + 2)
    await provide(tunnel)
    tunnel.stop()
  },

  people: async ({ browser, ports, space, portForPages, pageAddress, reminders }, provide, info) => {
    const cleanUp: (() => unknown)[] = []
    const openPage = async (address: string, options?: BrowserContextOptions) => {
      const page = await openProfile(browser, address, { ...options, reminders })
      cleanUp.push(() => page.context().close())
      return page
    }
    await provide(async <N extends string[]>(...names: N) => {
      const people = names.map((name) => ({ name: `${name}-${info.workerIndex}-${++madeSoFar}`, password: 'secret' }))
      await space.addPeople(people)
      const everyone = people.map((person): Someone => ({
        ...person,
        jid: `${person.name}@${domain}`,
        opens: (options) => openPage(pageAddress, options),
        async opensDesktop(options) {
          const folder = mkdtempSync(join(tmpdir(), 'shell-'))
          cleanUp.push(() => rmSync(folder, { recursive: true }))
          const shell = await startDevShell({
            folder,
            ports: ports.shells,
            network: { spacePort: portForPages, outside: 'cut off' },
          })
          cleanUp.push(() => shell.stop())
          return { page: await openPage(shell.address, options), shell }
        },
        async connects(resource) {
          const client = await connectRaw(space, person, resource)
          cleanUp.push(() => client.close())
          return client
        },
      }))
      return everyone as { [K in keyof N]: Someone }
    })
    for (const undo of cleanUp.reverse()) await undo()
  },
})

interface ProfileOptions extends BrowserContextOptions {
  reminders?: boolean
  /** How long each step may take, where no test's own time ends it. */
  patienceMs?: number
}

/** A new browser profile with the page loaded. */
export async function openProfile(
  browser: Browser,
  address: string,
  { reminders = false, patienceMs = 0, ...options }: ProfileOptions = {},
): Promise<Page> {
  // Without a graphics card every moving sky costs half a core; a journey that needs motion asks for it.
  const context = await browser.newContext({
    locale: 'ru-RU',
    reducedMotion: 'reduce',
    serviceWorkers: 'block', // one more process for each page, for what a single test is about
    ...options,
  })
  context.setDefaultTimeout(patienceMs)
  await context.addInitScript(pressThroughStartCover)
  await context.addInitScript(rememberLastClick)
  if (!reminders) await context.addInitScript(dismissReminder)
  await worsen(context)
  const page = await context.newPage()
  lookBetweenPresses(page)
  await page.goto(address)
  return page
}

/** The start cover lies over the window for three seconds after each sign-in and reload; no press waits for it. */
function pressThroughStartCover(): void {
  const sheet = new CSSStyleSheet()
  sheet.replaceSync('.boot-cover { pointer-events: none }')
  document.adoptedStyleSheets.push(sheet)
}

/** It lies over the lower corner. */
function dismissReminder(): void {
  try {
    localStorage.setItem('tremzor-device-readiness-dismissed-v1', 'yes')
  } catch {
    // a page without an address of its own
  }
}

let madeSoFar = 0

export { expect } from '@playwright/test'
