import { defineConfig } from '@playwright/test'
import { browserNames, findCommand } from './tools/findCommand.js'

const browser = findCommand(...browserNames)
if (!browser) throw new Error('No Chromium found on PATH. "npm test" installs it, or says how.')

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
      executablePath: browser,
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
