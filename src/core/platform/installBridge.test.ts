import { afterEach, expect, test, vi } from 'vitest'
import type { PlatformBridge } from '@/core/platform/bridgeTypes'
import { ensurePlatformBridge } from '@/core/platform/installBridge'

afterEach(() => vi.unstubAllGlobals())

const members = ['omemoLoad', 'omemoSave', 'historyGetAll', 'historyPut', 'historyDelete'] as const

function install(page: object): PlatformBridge {
  vi.stubGlobal('window', page)
  ensurePlatformBridge()
  return window.tremzorchat!
}

test('a page without a shell keeps its keys and chats in the browser', () => {
  const bridge = install({})
  for (const member of members) expect(bridge).not.toHaveProperty(member)
  expect(bridge).toMatchObject({ platform: 'android', version: '0.6.55' })
  expect(typeof bridge.saveFile).toBe('function')
})

test('the Android app gets the native stores, with or without a bridge of its own', async () => {
  for (const page of [
    { tremzorNative: { platform: 'android', plugins: {} } },
    { tremzorchat: { platform: 'android' } },
  ]) {
    const bridge = install(page)
    for (const member of members) expect(typeof bridge[member]).toBe('function')
    expect(await bridge.omemoLoad!('a@a.test')).toMatchObject({ ok: false, error: 'OMEMO_UNAVAILABLE' })
  }
})

test('desktop shells keep what they brought', () => {
  const netFetch = () => Promise.resolve({ ok: true })
  const windows = { platform: 'win32', netFetch }
  expect(install({ tremzorchat: windows })).toEqual({ platform: 'win32', netFetch })
  expect(install({ tremzorchat: { platform: 'linux', netFetch } })).toMatchObject({ netFetch })
})
