import { cpSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { chromium, type Page } from '@playwright/test'
import { shellMembers, type ShellMembers } from '../devshell/members'
import { listen } from '../devshell/pageServer'
import { type DevShell, startDevShell } from '../devshell/server'
import { launchOptions } from '../e2e/support/browser'
import { signIn } from '../e2e/support/signIn'
import { portBlocks } from '../space/portBlocks'
import { domain, namesForBrowser, type Space, startSpace } from '../space/server'
import { agedKeys } from './friends'
import { installProbes, stopWatchingNetwork, untilMarker } from './probes'

export const anna = { name: 'anna', password: 'secret' }
export const annasAddress = `${anna.name}@${domain}`

/** A browser that has just started is busy with itself. */
const BROWSER_SETTLES_MS = 700

export interface Program {
  page: Page
  shell: DevShell
}

/** A running service, and the files of Anna's desktop program beside it. */
export interface Sitting {
  space: Space
  files: ShellMembers
  /** Starts her program, and ends it properly after the work. */
  run: <T>(work: (program: Program) => Promise<T>) => Promise<T>
}

/** The folders of server, shell and browser at one moment. Work is always done on copies: a key opens a text once. */
export interface Desk {
  /** The desk as the work leaves it. */
  prepare(work: (sitting: Sitting) => Promise<unknown> | void): Promise<Desk>
  /** What the work answers; its changes are thrown away. */
  measure<T>(work: (sitting: Sitting) => Promise<T>): Promise<T>
}

async function runProgram<T>(folder: string, port: number, work: (program: Program) => Promise<T>): Promise<T> {
  // Always the same port: the browser's stores belong to the page's address.
  const shell = await startDevShell({ folder: join(folder, 'shell'), ports: [port + 6], network: networkAt(port) })
  const { args, ...options } = launchOptions()
  const browser = await chromium.launchPersistentContext(join(folder, 'browser'), {
    ...options,
    args: [...args, ...namesForBrowser(port + 1, { outside: 'cut off' })],
    locale: 'ru-RU',
    viewport: { width: 1280, height: 800 },
  })
  try {
    browser.setDefaultTimeout(20_000)
    const page = browser.pages()[0]!
    await page.addInitScript(installProbes)
    await page.addInitScript(() => localStorage.setItem('tremzor-device-readiness-dismissed-v1', 'yes'))
    await stopWatchingNetwork(page)
    await pause(BROWSER_SETTLES_MS)
    await page.goto(shell.address, { waitUntil: 'commit' })
    const result = await work({ page, shell })
    await shell.flush()
    return result
  } catch (error) {
    await browser.pages()[0]?.screenshot({ path: 'test-results/bench.png' })
    cpSync(join(folder, 'shell', 'log.txt'), 'test-results/bench.log')
    throw error
  } finally {
    await browser.close()
    await shell.stop()
  }
}

const networkAt = (port: number) => ({ spacePort: port + 1, outside: 'cut off' }) as const

async function sitAt<T>(folder: string, port: number, work: (sitting: Sitting) => Promise<T> | T): Promise<T> {
  const space = await startSpace({ folder: join(folder, 'space'), port: port + 1, forTests: true })
  try {
    const files = shellMembers(join(folder, 'shell'), networkAt(port), () => {})
    return await work({ space, files, run: (use) => runProgram(folder, port, use) })
  } finally {
    await space.stop()
  }
}

function deskIn(folder: string, port: number): Desk {
  const copy = () => {
    const other = mkdtempSync(join(folder, '..', 'desk-'))
    cpSync(folder, other, { recursive: true })
    return other
  }
  return {
    async prepare(work) {
      const other = copy()
      await sitAt(other, port, work)
      return deskIn(other, port)
    },
    async measure(work) {
      const other = copy()
      const result = await sitAt(other, port, work)
      rmSync(other, { recursive: true })
      return result
    },
  }
}

async function useForAYear({ space, files, run }: Sitting): Promise<void> {
  await space.addPeople([anna])
  await run(async ({ page }) => {
    await signIn(page, anna)
    await untilMarker(page, 'MAM_CATCHUP_DONE')
  })
  const { snapshot } = files.omemoLoad(annasAddress) as { snapshot: Record<string, unknown> }
  files.omemoSave(annasAddress, await agedKeys(snapshot))
  await run(({ page }) => untilMarker(page, 'MAM_CATCHUP_DONE')) // the browser's stores get these keys too
  const kept = (files.omemoLoad(annasAddress) as { snapshot: Record<string, unknown> }).snapshot
  const cached = Object.keys(kept.keycache ?? {}).length
  const sessions = Object.keys(kept).filter((name) => name.startsWith('session:')).length
  if (cached < 8000 || sessions < 100) throw new Error(`The program kept ${cached} keys and ${sessions} sessions only`)
}

/** Works with the desk of somebody who is signed in and has the keys of a year. */
export async function withDesk(work: (desk: Desk) => Promise<void>): Promise<void> {
  const home = mkdtempSync(join(tmpdir(), 'bench-'))
  const claim = await listen((_request, response) => response.end(), portBlocks())
  try {
    await work(await deskIn(mkdtempSync(join(home, 'desk-')), claim.port).prepare(useForAYear))
  } finally {
    await claim.stop()
    rmSync(home, { recursive: true, force: true })
  }
}
