import { defineConfig } from '@playwright/test'
import { launchOptions } from './e2e/support/browser'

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
    launchOptions: launchOptions(),
  },
})
