import { accessSync, constants } from 'node:fs'
import { delimiter, join } from 'node:path'
import { defineConfig } from '@playwright/test'

/** The installed browser: the first Chromium or Chrome on PATH. Playwright downloads none. */
function findBrowser(): string {
  for (const name of ['chromium', 'chromium-browser', 'google-chrome'])
    for (const folder of (process.env.PATH ?? '').split(delimiter)) {
      try {
        accessSync(join(folder, name), constants.X_OK)
        return join(folder, name)
      } catch {
        // not in this folder
      }
    }
  throw new Error('No Chromium found on PATH. Debian has it in the package "chromium".')
}

export default defineConfig({
  testDir: 'e2e',
  globalSetup: './e2e/support/buildPages.ts',
  fullyParallel: true,
  workers: 4,
  timeout: 90_000, // a busy machine is no failure
  expect: { timeout: 15_000 },
  forbidOnly: Boolean(process.env.CI),
  reporter: 'list',
  use: {
    trace: 'retain-on-failure',
    launchOptions: {
      executablePath: findBrowser(),
      chromiumSandbox: process.getuid?.() !== 0, // Chromium's sandbox does not start as root
      args: [
        // A made-up camera, microphone and screen, granted unasked, and connections over loopback.
        '--use-fake-device-for-media-stream',
        '--use-fake-ui-for-media-stream',
        '--allow-loopback-in-peer-connection',
      ],
    },
  },
})
