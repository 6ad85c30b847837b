import { availableParallelism } from 'node:os'
import { defineConfig } from '@playwright/test'
import { launchOptions } from './e2e/support/browser'
import { patience } from './e2e/support/conditions'

const VOICES = /(?:cabin|call|music|voice)[^/]*\.spec\.ts$/i

/** As many as the machine carries: six where it has eight cores. */
const workers = Number(process.env.WORKERS ?? Math.max(4, Math.floor(availableParallelism() * 0.75)))

export default defineConfig({
  testDir: 'e2e',
  globalSetup: './e2e/support/buildPages.ts',
  fullyParallel: true,
  workers,
  timeout: 90_000 * patience, // a busy machine is no failure
  expect: { timeout: 15_000 * patience },
  forbidOnly: Boolean(process.env.CI),
  reporter: 'list',
  use: {
    launchOptions: launchOptions(),
  },
  // The longest ones start first: last, they would keep everybody waiting.
  projects: [
    { name: 'soak', testMatch: 'soak.spec.ts' },
    // Talks between up to four pages, which need their processor time to be heard.
    { name: 'voices', testMatch: VOICES, workers: Math.ceil(workers / 2) },
    { name: 'journeys', testIgnore: ['soak.spec.ts', VOICES] },
  ],
})
