import { IDBFactory } from 'fake-indexeddb'
import { beforeEach, expect, test, vi } from 'vitest'
import { localStorageOnDisk, untilInDatabase } from '@/core/testing/killedBrowser'

async function openPage() {
  vi.resetModules()
  const { settingsRestored, useSettings } = await import('@/core/settings/settingsStore')
  return { settingsRestored, useSettings, patch: useSettings.getState().patch }
}

beforeEach(() => {
  localStorage.clear()
  vi.stubGlobal('indexedDB', new IDBFactory())
})

test('whoever hid his place, refused somebody or closed his microphone stays so after a crash', async () => {
  const first = await openPage()
  await first.settingsRestored()
  first.patch({ geoShare: true, cabinMicMuted: false, msgVolume: 50 })
  const browserDies = localStorageOnDisk()
  const decided = { geoShare: false, geoDeny: ['boris@kavinta.test'], cabinMicMuted: true }
  first.patch(decided)
  await untilInDatabase('tremzorchat-settings', 'boris')

  browserDies()
  const second = await openPage()
  expect(second.useSettings.getState().geoShare).toBe(true)
  second.patch({ linkDeny: ['gleb@kavinta.test'] }) // while the copy is being read
  await second.settingsRestored()
  expect(second.useSettings.getState()).toMatchObject({ ...decided, linkDeny: ['gleb@kavinta.test'], msgVolume: 50 })
})

test('a crash shows nobody on the map', async () => {
  const browserDies = localStorageOnDisk()
  const first = await openPage()
  first.patch({ geoShare: true })
  await untilInDatabase('tremzorchat-settings', '"geoShare":true')
  browserDies()
  const second = await openPage()
  await second.settingsRestored()
  expect(second.useSettings.getState().geoShare).toBe(false)
})
