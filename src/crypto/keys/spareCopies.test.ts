import { afterEach, expect, test, vi } from 'vitest'
import type { OmemoSnapshot } from '@/crypto/worker/protocol'
import { testDevice } from '@/crypto/testing/workerDevice'
import { testBrowser } from '@/crypto/testing/browser'

const ACCOUNT = 'anna@example.test'
const LOCAL_KEY = `tremzorchat-omemo:${ACCOUNT}`

afterEach(() => {
  vi.unstubAllGlobals()
  vi.useRealTimers()
})

/** A shell's page that has sent one message, which the browser's copies don't know of. */
async function afterOneText() {
  const shell: { file: OmemoSnapshot | null } = { file: null }
  const browser = testBrowser({
    omemoLoad: () => Promise.resolve({ ok: true, snapshot: shell.file }),
    omemoSave: (_account, snapshot) => {
      shell.file = structuredClone(snapshot)
      return Promise.resolve({ ok: true })
    },
  })
  const boris = await testDevice('boris@example.test')
  const page = await browser.openPage()
  const { deviceId } = await page.workerEnsureIdentity(ACCOUNT)
  await page.workerProcessPreKey(ACCOUNT, boris.jid, boris.deviceId, await boris.bundle(0))
  await page.resetWorker() // writes the copies
  const before = { file: shell.file, copy: browser.local.get(LOCAL_KEY) }
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout'] })
  await page.workerEncryptKey(ACCOUNT, boris.jid, boris.deviceId, btoa('key'))
  expect(browser.local.get(LOCAL_KEY)).toBe(before.copy)

  const reload = async () => {
    const reloaded = await browser.openPage()
    expect(await reloaded.workerGetFingerprint(ACCOUNT)).toMatchObject({ deviceId })
    return { sendsOn: await reloaded.workerHasSession(ACCOUNT, boris.jid, boris.deviceId) }
  }
  return { shell, browser, before, reload }
}

test.each([
  ['has its file', true],
  ['lost its file', false],
  ['went back to an older file', false],
])('after a kill, with a shell that %s, the sessions send on: %s', async (fate, sendsOn) => {
  const { shell, before, reload } = await afterOneText()
  if (fate === 'lost its file') shell.file = null
  if (fate === 'went back to an older file') shell.file = before.file
  expect(await reload()).toEqual({ sendsOn })
  expect(await reload()).toEqual({ sendsOn })
})

test("the browser's copies follow once the user rests, and then stand in for the shell's file", async () => {
  const { shell, browser, before, reload } = await afterOneText()
  const seal = vi.spyOn(indexedDB, 'open')
  for (let key = 0; key < 5; key++) {
    await vi.advanceTimersByTimeAsync(6000)
    browser.page.dispatchEvent(new Event('keydown'))
  }
  expect(seal).not.toHaveBeenCalled()
  await vi.advanceTimersByTimeAsync(10_000)
  await vi.waitFor(() => expect(browser.local.get(LOCAL_KEY)).not.toBe(before.copy))
  shell.file = null
  expect(await reload()).toEqual({ sendsOn: true })
})
