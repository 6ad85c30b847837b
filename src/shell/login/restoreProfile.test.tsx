import { expect, onTestFinished, test, vi } from 'vitest'
import { emptyDatabases } from '@/core/testing/emptyDatabases'

async function openForm() {
  vi.resetModules()
  const { restoreProfile } = await import('@/shell/login/restoreProfile')
  const { useSettings } = await import('@/core/settings/settingsStore')
  const isOpen = () => true
  await restoreProfile(() => {}, isOpen)
  return useSettings.getState
}

test('with a full storage, a tab at its login form hears whom another one refuses: it would let him in again', async () => {
  emptyDatabases()
  const [one, other] = [await openForm(), await openForm()]
  const full = vi.spyOn(localStorage, 'setItem').mockImplementation(() => {
    throw new Error('full')
  })
  onTestFinished(() => full.mockRestore())
  one().patch({ linkDeny: ['boris@kavinta.test'] })
  await vi.waitFor(() => expect(other().linkDeny).toEqual(['boris@kavinta.test']))
  other().patch({ msgVolume: 7 })
  await vi.waitFor(() => expect(one().msgVolume).toBe(7))
  expect(one().linkDeny).toEqual(['boris@kavinta.test'])
})
