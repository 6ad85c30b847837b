import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { emptyDatabases } from '@/core/testing/emptyDatabases'
import { isProfileAwaited, loadProfile, saveAccount } from '@/core/account/savedAccount'
import { openSecret, sealSecret } from '@/core/account/secretSeal'
import { DEFAULT_XMPP_DOMAIN } from '@/core/deployment'
import type { PlatformBridge } from '@/core/platform/bridgeTypes'
import { syncRadarAccount } from '@/core/ports'

const ITEM = 'tremzorchat-account'
const alice = { user: 'alice', domain: '', password: 'пароль-7', rememberPassword: true, autoLogin: true }
let items: Map<string, string>
let bridge: PlatformBridge

beforeEach(() => {
  items = new Map()
  bridge = {}
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => items.get(key) ?? null,
    setItem: (key: string, value: string) => items.set(key, value),
    removeItem: (key: string) => items.delete(key),
  })
  emptyDatabases()
  vi.stubGlobal('window', { tremzorchat: bridge })
})
afterEach(() => vi.unstubAllGlobals())

test('the password comes back but is nowhere in the clear', async () => {
  await saveAccount(alice)
  expect(items.get(ITEM)).not.toMatch(/пароль|"password"/)
  expect(await loadProfile()).toEqual({ settings: {}, account: expect.objectContaining(alice), path: 'localStorage' })
})

test('a password that is not to be remembered, or can no longer be opened, is gone', async () => {
  await saveAccount({ ...alice, rememberPassword: false })
  expect((await loadProfile()).account).not.toHaveProperty('password')
  await saveAccount(alice)
  emptyDatabases()
  expect((await loadProfile()).account).toMatchObject({ user: 'alice', rememberPassword: false })
})

test('an older item with a plain password is read and sealed', async () => {
  items.set(ITEM, JSON.stringify(alice))
  expect((await loadProfile()).account).toEqual(alice)
  expect(items.get(ITEM)).not.toMatch(/пароль|"password"/)
  expect((await loadProfile()).account).toEqual(alice)
})

test('an account forgotten while its password is being sealed stays forgotten', async () => {
  items.set(ITEM, JSON.stringify(alice))
  await Promise.all([loadProfile(), saveAccount(null)])
  await Promise.all([saveAccount(alice), saveAccount(null)])
  expect(items.has(ITEM)).toBe(false)
})

test('two windows that seal at once share one key', async () => {
  const sealed = await Promise.all([sealSecret('a'), sealSecret('b')])
  expect(await Promise.all(sealed.map((text) => openSecret(text!)))).toEqual(['a', 'b'])
})

test('only a saved account or a shell is worth waiting for', async () => {
  expect(isProfileAwaited()).toBe(false)
  await saveAccount(alice)
  expect(isProfileAwaited()).toBe(true)
  await saveAccount(null)
  expect(isProfileAwaited()).toBe(false)
  bridge.profileLoad = () => Promise.resolve({})
  expect(isProfileAwaited()).toBe(true)
})

test('the radar learns the full address', async () => {
  const told: string[] = []
  const disconnect = syncRadarAccount.connect((account) => void told.push(account))
  await saveAccount(alice)
  await saveAccount({ ...alice, user: 'bob@b.test', domain: 'c.test' })
  await loadProfile()
  disconnect()
  expect(told).toEqual([`alice@${DEFAULT_XMPP_DOMAIN}`, 'bob@b.test', 'bob@b.test'])
})

test('the desktop shell keeps the account; when it fails, the local one is used', async () => {
  await saveAccount(alice)
  const answer = { path: 'C:\\profile.json', account: { ...alice, user: 'bob' }, settings: { msgVolume: 5 } }
  bridge.profileLoad = () => Promise.resolve(answer)
  const save = (bridge.profileSaveAccount = vi.fn(() => Promise.resolve()))
  expect(await loadProfile()).toBe(answer)
  await saveAccount(alice)
  expect(save).toHaveBeenCalledWith(alice)
  bridge.profileLoad = () => Promise.reject(new Error('disk'))
  expect((await loadProfile()).account).toEqual(alice)
})
