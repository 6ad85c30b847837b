import { cpSync, existsSync, mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { type BrowserContext, chromium } from '@playwright/test'
import { build } from 'vite'
import { listen, pageFiles } from '../devshell/pageServer'
import { startDevShell } from '../devshell/server'
import { launchOptions } from '../e2e/support/browser'
import { portBlocks } from '../space/portBlocks'
import { type Profanity, startProfanity } from '../space/profanity'
import { namesForBrowser, type Person, type Space, startSpace } from '../space/server'
import { openWitness, type Witness } from './witness'

/** The desktop shell keeps a history; a plain page reads everything back from the archive. */
export type Shell = 'desktop' | 'web'

export interface Profile {
  context: BrowserContext
  /** Where its page is served. */
  address: string
}

/** A service and a build of its own, and programs that reach it. Runs side by side share nothing. */
export interface World {
  space: Space
  witness: Witness
  /** The folder for what is worth reading after a run. */
  logs: string
  newProfile(shell: Shell): Promise<Profile>
  startProfanity(person: Person): Promise<Profanity>
  end(): Promise<void>
}

export async function createWorld(title: string): Promise<World> {
  const logs = join('.data', title)
  rmSync(logs, { recursive: true, force: true })
  mkdirSync(logs, { recursive: true })
  const folder = mkdtempSync(join(tmpdir(), 'soak-'))
  const within = (name: string) => join(folder, name)
  for (const mode of ['web', 'production'])
    await build({ mode, logLevel: 'error', build: { outDir: within(mode), sourcemap: false } })

  const site = await listen(pageFiles(within('web')), portBlocks())
  const space = await startSpace({ folder: within('space'), port: site.port + 1, forTests: true })
  const started: { stop(): Promise<void> }[] = []
  const keep = (path: string, name: string) => existsSync(path) && cpSync(path, join(logs, name))
  let profanity: Profanity | undefined

  /** One for each device: what is done to it holds up no other. */
  async function startBrowser(): Promise<BrowserContext> {
    const { args, ...options } = launchOptions()
    const browser = await chromium.launch({
      ...options,
      // Without a graphics card, its imitation costs more than the program does.
      args: [...args, '--disable-gpu', ...namesForBrowser(space.port, { outside: 'cut off' })],
    })
    started.push({ stop: () => browser.close() })
    return browser.newContext({ locale: 'ru-RU', reducedMotion: 'reduce', viewport: { width: 1000, height: 600 } })
  }

  async function startShell(): Promise<string> {
    const shell = await startDevShell({
      folder: mkdtempSync(within('shell-')),
      build: within('production'),
      ports: portBlocks(),
      network: { spacePort: space.port, outside: 'cut off' },
    })
    started.push(shell)
    return shell.address
  }

  return {
    space,
    witness: openWitness(within('space')),
    logs,
    newProfile: async (shell) => ({
      address: shell === 'desktop' ? await startShell() : `http://localhost:${site.port}/`,
      context: await startBrowser(),
    }),
    async startProfanity(person) {
      profanity = await startProfanity(person, space.port, within('profanity'))
      started.push(profanity)
      return profanity
    },
    async end() {
      for (const each of [...started.toReversed(), space, site]) await each.stop()
      keep(within('space/prosody.log'), 'server.log')
      keep(within('space/data/witnessed.jsonl'), 'witnessed.jsonl')
      if (profanity) keep(profanity.logFile, 'profanity.log')
      rmSync(folder, { recursive: true, force: true })
    },
  }
}
