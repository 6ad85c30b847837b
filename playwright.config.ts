import { defineConfig } from '@playwright/test'
import { launchOptions } from './e2e/support/browser'

export default defineConfig({
  testDir: 'e2e',
  globalSetup: './e2e/support/buildPages.ts',
  fullyParallel: true,
  // WORKERS=8 npm test. In CI nobody waits, and calls between four pages need their processor time.
  workers: Number(process.env.WORKERS ?? (process.env.CI ? 2 : 4)),
  timeout: 90_000, // a busy machine is no failure
  expect: { timeout: 15_000 },
  forbidOnly: Boolean(process.env.CI),
  reporter: 'list',
  use: {
    launchOptions: launchOptions(),
  },
  // The longest one starts first: last, it would keep everybody waiting.
  projects: [
    { name: 'soak', testMatch: 'soak.spec.ts' },
    { name: 'journeys', testIgnore: 'soak.spec.ts' },
  ],
})
