import { IDBObjectStore } from 'fake-indexeddb'
import { afterEach, expect, test, vi } from 'vitest'
import { emptyDatabases } from '@/core/testing/emptyDatabases'
import type { PlatformBridge } from '@/core/platform/bridgeTypes'
import type { OmemoSnapshot } from '@/crypto/worker/protocol'
import { testDevice } from '@/crypto/testing/workerDevice'
import { openSnapshot, sealedFromText, type SealedOmemoSnapshot, sealedToText, sealSnapshot } from './sealedSnapshot'
import { testBrowser } from '@/crypto/testing/browser'

const ACCOUNT = 'anna@example.test'
const LOCAL_KEY = `tremzorchat-omemo:${ACCOUNT}`

afterEach(() => {
  vi.restoreAllMocks()
  vi.unstubAllGlobals()
})

const snapshotOf = async (jid = ACCOUNT) => (await testDevice(jid)).ask({ op: 'dumpSnapshot' })

const shellWith = (answer: object): PlatformBridge => ({
  omemoLoad: () => Promise.resolve({ ok: true, ...answer }),
  omemoSave: () => Promise.resolve({ ok: true }),
})

const refuseDatabaseWrites = () =>
  vi.spyOn(IDBObjectStore.prototype, 'put').mockImplementation(() => {
    throw new Error('QuotaExceededError')
  })

test.each([
  ['a damaged browser copy', undefined, 'x', 'OMEMO store is unreadable'],
  ['a browser copy without keys', undefined, '{}', 'OMEMO store is unreadable'],
  ['a shell that asks for recovery', { ok: false }, undefined, 'OMEMO durable store needs recovery'],
  ['a shell with foreign data', { snapshot: { a: 1 } }, undefined, 'OMEMO durable store returned invalid state'],
])('%s never leads to new keys', async (_case, shell, local, error) => {
  const browser = testBrowser(shell && shellWith(shell))
  if (local !== undefined) browser.local.set(LOCAL_KEY, local)
  const page = await browser.openPage()
  await expect(page.workerEnsureIdentity(ACCOUNT)).rejects.toThrow(error)
  expect(browser.local.get(LOCAL_KEY)).toBe(local)
  expect(browser.worker.asked).toEqual([])
})

test('a copy whose seal the browser lost is as good as none: the user is asked, not locked out', async () => {
  const browser = testBrowser()
  await (await browser.openPage()).workerEnsureIdentity(ACCOUNT)
  expect(browser.local.get(LOCAL_KEY)).toBeDefined()
  emptyDatabases()
  await browser.openPage()
  const { loadDurableSnapshot } = await import('./snapshotStores')
  expect(await loadDurableSnapshot(ACCOUNT)).toEqual({})
})

test('keys with letters beyond ASCII come back whole', async () => {
  testBrowser()
  const snapshot = { ...(await snapshotOf()), 'identity:юля😀@example.test.7': 'a2V5' }
  const stored = sealedToText((await sealSnapshot(ACCOUNT, snapshot))!)
  expect(await openSnapshot(ACCOUNT, sealedFromText(stored) as SealedOmemoSnapshot)).toEqual(snapshot)
})

test('keys of an older version are taken over, and their unsealed copy goes', async () => {
  const old = await snapshotOf()
  const browser = testBrowser()
  browser.local.set(LOCAL_KEY, JSON.stringify({ ...old, __seq: 41 }))
  const page = await browser.openPage()
  expect(await page.workerGetFingerprint(ACCOUNT)).toMatchObject({ deviceId: old.deviceId })
  expect(browser.local.get(LOCAL_KEY)).toContain('"seq":42')
  expect(browser.local.get(LOCAL_KEY)).not.toContain('privKey')
})

test.each([
  ['the same keys saved later', {}, 7, true],
  ['the same keys saved earlier', {}, 5, false],
  ['other keys', { deviceId: 1 }, 7, false],
])("beside the shell's copy, %s in the browser count: %s", async (_case, change, seq, used) => {
  const kept = { ...(await snapshotOf()), __seq: 6 }
  const browser = testBrowser(shellWith({ snapshot: kept }))
  browser.local.set(LOCAL_KEY, JSON.stringify({ ...kept, ...change, __seq: seq, keycache: { 'v2:1': 'local' } }))
  const page = await browser.openPage()
  expect(await page.workerGetCachedPayloadKey(ACCOUNT, 'v2:1')).toEqual(used ? { keyB64: 'local' } : null)
})

test('a damaged number in the browser’s copy keeps nobody from the shell’s keys', async () => {
  const kept = await snapshotOf()
  const browser = testBrowser(shellWith({ snapshot: kept }))
  browser.local.set(LOCAL_KEY, '{"format":"tremzorchat-omemo-sealed:1","seq":{"toString":0},"iv":"","data":""}')
  const page = await browser.openPage()
  expect(await page.workerEnsureIdentity(ACCOUNT)).toMatchObject({ deviceId: kept.deviceId })
})

test('two browser copies with different keys are a conflict, which a backup solves for good', async () => {
  const browser = testBrowser()
  await (await browser.openPage()).workerEnsureIdentity(ACCOUNT)
  const other = JSON.stringify(await snapshotOf())
  browser.local.set(LOCAL_KEY, other)
  const page = await browser.openPage()
  await expect(page.workerLoadAccount(ACCOUNT)).rejects.toThrow('OMEMO browser snapshots conflict')
  const backup = await snapshotOf()
  await page.restoreIdentitySnapshot(ACCOUNT, backup)
  browser.local.set(LOCAL_KEY, other) // the browser was killed before it had forgotten this one
  const again = await browser.openPage()
  expect(await again.workerGetFingerprint(ACCOUNT)).toMatchObject({ deviceId: backup.deviceId })
})

test('where the database refuses, the copy in local storage is enough', async () => {
  const browser = testBrowser()
  const page = await browser.openPage()
  const { deviceId } = await page.workerEnsureIdentity(ACCOUNT)
  refuseDatabaseWrites()
  await page.workerCachePayloadKey(ACCOUNT, 'v2:1', 'key')
  const reloaded = await browser.openPage()
  expect(await reloaded.workerGetCachedPayloadKey(ACCOUNT, 'v2:1')).toEqual({ keyB64: 'key' })
  expect(await reloaded.workerGetFingerprint(ACCOUNT)).toMatchObject({ deviceId })
})

test('a restored backup wins over what is stored, and the page can be reloaded', async () => {
  const backup: OmemoSnapshot = { ...(await snapshotOf()), __seq: 1 }
  const browser = testBrowser()
  const page = await browser.openPage()
  await page.workerEnsureIdentity(ACCOUNT)
  await page.restoreIdentitySnapshot(ACCOUNT, backup)
  expect(await page.exportIdentitySnapshot(ACCOUNT)).toMatchObject({ deviceId: backup.deviceId })
  const reloaded = await browser.openPage()
  expect(await reloaded.workerGetFingerprint(ACCOUNT)).toMatchObject({ deviceId: backup.deviceId })
})

test.each([
  ['a new page', 0],
  ['a page that is in use', 1500],
])('%s gets the keys of all texts from a backup, also of those that the cache had no room for', async (_page, used) => {
  const openPage = async (browser = testBrowser()) => {
    const page = await browser.openPage()
    await page.workerEnsureIdentity(ACCOUNT)
    return { ...page, ...(await import('./oldTextKeys')) }
  }
  const keysOf = (name: string, count: number) => {
    const keycacheOrder = Array.from({ length: count }, (_, n) => `v2:${name}${n}`)
    return { keycacheOrder, keycache: Object.fromEntries(keycacheOrder.map((address) => [address, address])) }
  }
  const former = await openPage()
  await former.keepTextKeys(ACCOUNT, keysOf('old', 1000))
  await former.workerCachePayloadKey(ACCOUNT, 'v2:cached', 'key')
  const backup = await former.exportIdentitySnapshot(ACCOUNT)

  const browser = testBrowser()
  const page = await openPage(browser)
  await page.keepTextKeys(ACCOUNT, keysOf('here', used))
  for (let time = 0; time < 2; time++) await page.restoreIdentitySnapshot(ACCOUNT, backup)
  await page.keepTextKeys(ACCOUNT, keysOf('here', used + 1000))
  const again = await openPage(browser)
  const names = ['old0', 'old999', 'cached', 'here0', `here${used + 999}`]
  const found = await Promise.all(names.map((name) => again.oldTextKey(ACCOUNT, `v2:${name}`)))
  expect(found.map((key) => key?.keyB64)).toEqual(['v2:old0', 'v2:old999', 'key', 'v2:here0', `v2:here${used + 999}`])
})

test('a backup that cannot be stored leaves the old keys in force', async () => {
  const browser = testBrowser()
  const page = await browser.openPage()
  const { deviceId } = await page.workerEnsureIdentity(ACCOUNT)
  const refused = refuseDatabaseWrites()
  await expect(page.restoreIdentitySnapshot(ACCOUNT, await snapshotOf())).rejects.toThrow(
    'OMEMO durable store is unavailable',
  )
  browser.page.dispatchEvent(new Event('pagehide'))
  refused.mockRestore()
  expect(await page.workerGetFingerprint(ACCOUNT)).toMatchObject({ deviceId })
  expect(await (await browser.openPage()).workerGetFingerprint(ACCOUNT)).toMatchObject({ deviceId })
})

test('a snapshot that still waits when the page goes is written to local storage, sealed', async () => {
  const browser = testBrowser({ ...shellWith({ snapshot: null }), omemoSave: () => Promise.resolve({ ok: false }) })
  const page = await browser.openPage()
  await expect(page.workerEnsureIdentity(ACCOUNT)).rejects.toThrow('OMEMO durable store is unavailable')
  browser.local.clear()
  await vi.waitFor(() => {
    browser.page.dispatchEvent(new Event('pagehide'))
    expect(browser.local.get(LOCAL_KEY)).toContain('"seq":2')
  })
  expect(browser.local.get(LOCAL_KEY)).not.toContain('privKey')
})
