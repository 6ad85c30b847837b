import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { test as base, type BrowserContext, type Page } from '@playwright/test'
import { createServer } from 'vite'

/** Serves every module of the program by itself. */
export async function startModuleServer(): Promise<{ address: string; stop(): Promise<void> }> {
  const cacheDir = mkdtempSync(join(tmpdir(), 'vite-')) // servers side by side would disturb each other
  const server = await createServer({
    mode: 'web',
    logLevel: 'error',
    cacheDir,
    server: { port: 0, hmr: false, watch: null },
  })
  await server.listen()
  return {
    address: server.resolvedUrls!.local[0]!,
    async stop() {
      await server.close()
      rmSync(cacheDir, { recursive: true, force: true })
    },
  }
}

/**
 * Pages that can load any module of the program, with the ending: `await import('/src/calls/peer/senders.ts')`. For
 * what only a browser does and no screen shows.
 */
export const test = base.extend<{ modulePage: Page }, { moduleServer: string }>({
  moduleServer: [
    async ({}, provide) => {
      const server = await startModuleServer()
      await provide(server.address)
      await server.stop()
    },
    { scope: 'worker' },
  ],
  modulePage: async ({ context, moduleServer }, provide) => provide(await openModulePage(context, moduleServer)),
})

export async function openModulePage(context: BrowserContext, moduleServer: string): Promise<Page> {
  const page = await context.newPage()
  const address = `${moduleServer}empty`
  await page.route(address, (route) => route.fulfill({ contentType: 'text/html', body: '<!doctype html>' }))
  // What the builds put in place of the name.
  await page.addInitScript(() => Object.assign(window, { __WEB_SHELL__: true }))
  await page.goto(address)
  return page
}

export { expect } from '@playwright/test'
