import { beforeEach, expect, test, vi } from 'vitest'
import { emptyDatabases } from '@/core/testing/emptyDatabases'
import { localStorageOnDisk, untilInDatabase } from '@/core/testing/killedBrowser'

async function openPage() {
  vi.resetModules()
  const { useSettings } = await import('@/core/settings/settingsStore')
  const { decisionsRestored } = await import('@/core/decisionCopy')
  return { decisionsRestored, useSettings, patch: useSettings.getState().patch }
}

beforeEach(() => {
  localStorage.clear()
  emptyDatabases()
})

test('whoever hid his computer, refused somebody or closed his microphone stays so after a crash', async () => {
  const first = await openPage()
  await first.decisionsRestored()
  first.patch({ linkOpen: true, cabinMicMuted: false, msgVolume: 50 })
  const browserDies = localStorageOnDisk()
  const decided = { linkOpen: false, linkDeny: ['boris@kavinta.test'], cabinMicMuted: true }
  first.patch(decided)
  await untilInDatabase('tremzorchat-settings', 'boris')

  browserDies()
  const second = await openPage()
  expect(second.useSettings.getState().linkOpen).toBe(true)
  second.patch({ nickColor: '#112233' }) // while the copy is being read
  await second.decisionsRestored()
  expect(second.useSettings.getState()).toMatchObject({ ...decided, nickColor: '#112233', msgVolume: 50 })
})

test('an evening of choosing colours survives a crash, and a token that was entered lies sealed', async () => {
  const first = await openPage()
  const browserDies = localStorageOnDisk()
  const look = { ...first.useSettings.getState().look, selected: 'metal' as const }
  first.patch({ look, telegramBotToken: '123456789:AAExample_token-of-the-right-length1' })
  await untilInDatabase('tremzorchat-settings', 'sealed:')
  const { changeRecord } = await import('@/core/recordDatabase')
  let record = ''
  await changeRecord('tremzorchat-settings', (stored) => void (record = JSON.stringify(stored)))
  expect(record).not.toContain('AAExample')

  browserDies()
  const second = await openPage()
  await second.decisionsRestored()
  expect(second.useSettings.getState().look).toEqual(look)
  await vi.waitFor(() => expect(second.useSettings.getState().telegramBotToken).toContain('AAExample'))
})

test('a microphone that was closed in one tab is closed at the next start, whatever another tab stores', async () => {
  const [one, two] = [await openPage(), await openPage()]
  const inTab = (change: () => void) => {
    const key = 'tremzorchat-settings'
    const oldValue = localStorage.getItem(key)
    change()
    window.dispatchEvent(new StorageEvent('storage', { key, oldValue, newValue: localStorage.getItem(key) }))
  }
  inTab(() => one.patch({ cabinMicMuted: true }))
  inTab(() => two.patch({ msgVolume: 30, linkDeny: ['gleb@kavinta.test'] }))
  expect(two.useSettings.getState().cabinMicMuted).toBe(false)
  await untilInDatabase('tremzorchat-settings', 'gleb')
  await untilInDatabase('tremzorchat-settings', '"cabinMicMuted":true')
  expect((await openPage()).useSettings.getState()).toMatchObject({ cabinMicMuted: true, msgVolume: 30 })
  inTab(() => two.patch({ cabinMicMuted: false })) // the last decision counts
  expect((await openPage()).useSettings.getState().cabinMicMuted).toBe(false)
})
