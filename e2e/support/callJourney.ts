import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { expect, type Page } from '@playwright/test'
import { build } from 'vite'
import { listen, pageFiles } from '../../devshell/pageServer'
import type { CallController } from '../../src/calls/lifecycle/callController'
import { portBlocks } from '../../space/portBlocks'
import { giveEars } from './hearing'
import { type Someone, test as journey } from './journey'
import { signInWithKeys } from './signIn'

/** Puts the controller of calls where a test can reach it. */
const REACHABLE = `
import { callController } from '@/calls/lifecycle/callController'
window.calls = callController
`

/** Builds and serves a page that also runs the given code; another one of ours with `input`. */
export async function servePageWith(
  code: string,
  input = 'index.html',
): Promise<{ address: string; stop(): Promise<void> }> {
  const outDir = mkdtempSync(join(tmpdir(), 'page-'))
  const reachable = {
    name: 'reachable-calls',
    transform: (source: string, id: string) => (id.endsWith('/src/main.tsx') ? source + code : undefined),
  }
  const output = { outDir, emptyOutDir: true, rollupOptions: { input } }
  await build({ mode: 'web', logLevel: 'error', build: output, plugins: [reachable] })
  const server = await listen(pageFiles(outDir), portBlocks())
  return {
    address: `http://localhost:${server.port}/`,
    async stop() {
      await server.stop()
      rmSync(outDir, { recursive: true, force: true })
    },
  }
}

export const servePhonePage = () => servePageWith(REACHABLE)

/** People whose pages let a test call and answer without the call window. */
export const test = journey.extend<object, { pageAddress: string }>({
  pageAddress: [
    async ({}, provide) => {
      const page = await servePhonePage()
      await provide(page.address)
      await page.stop()
    },
    { scope: 'worker' },
  ],
})

export { expect } from '@playwright/test'

interface Heard {
  states: string[]
  toasts: string[]
  remote?: MediaStream
}

declare global {
  interface Window {
    calls: CallController
    heard: Heard
  }
}

/** Signs in on a new device and listens to what its calls tell. */
export async function withPhone(person: Someone, page?: Page): Promise<Page> {
  const opened = page ?? (await person.opens())
  await signInWithKeys(opened, person)
  await listenToCalls(opened)
  return opened
}

export async function listenToCalls(page: Page): Promise<void> {
  await giveEars(page)
  await page.evaluate(() => {
    const heard: Heard = { states: [], toasts: [] }
    Object.assign(window, { heard })
    window.calls.on((event) => {
      if (event.type === 'state') {
        const { state, error } = event.session
        const text = error ? `${state}: ${error}` : state
        if (heard.states.at(-1) !== text) heard.states.push(text)
      } else if (event.type === 'toast') heard.toasts.push(event.message)
      else if (event.type === 'remote-stream') heard.remote = event.stream
    })
  })
}

/** How the call stands, or "none". */
export const callState = (page: Page): Promise<string> => page.evaluate(() => window.calls.current?.state ?? 'none')

/** Calls somebody, who answers. */
export async function talk(from: Page, to: Page, callee: Someone): Promise<void> {
  await from.evaluate((jid) => window.calls.startOutgoing(jid, ['audio']), callee.jid)
  await expect.poll(() => callState(to)).toBe('ringing')
  await to.evaluate(() => window.calls.acceptIncoming())
  for (const page of [from, to]) await expect.poll(() => callState(page)).toBe('active')
}

/** How loud the peer gets, from 0 to 1. */
export const loudness = (page: Page): Promise<number> =>
  page.evaluate(() => (window.heard.remote ? window.loudest(window.heard.remote) : 0))
