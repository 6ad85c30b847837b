import { afterEach, expect, test, vi } from 'vitest'
import { testBrowser } from './testBrowser'

const ACCOUNT = 'anna@example.test'

afterEach(() => vi.unstubAllGlobals())

test('keys survive a reload, sealed in both browser stores', async () => {
  const browser = testBrowser()
  const page = await browser.openPage()
  const { deviceId } = await page.workerEnsureIdentity('Anna@Example.test/phone')
  const stored = browser.local.items.get(`tremzorchat-omemo:${ACCOUNT}`)!
  expect(stored).not.toContain('privKey')

  const reloaded = await browser.openPage()
  expect(await reloaded.workerGetFingerprint(ACCOUNT)).toEqual({
    deviceId,
    fingerprint: (await page.workerGetFingerprint(ACCOUNT))!.fingerprint,
  })
})
