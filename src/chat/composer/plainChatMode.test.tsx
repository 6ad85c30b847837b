import { expect, test, vi } from 'vitest'
import { emptyDatabases } from '@/core/testing/emptyDatabases'
import { localStorageOnDisk, untilInDatabase } from '@/core/testing/killedBrowser'

const chat = ['anna@kavinta.test', 'boris@kavinta.test'] as const

async function openPage() {
  vi.resetModules()
  return { ...(await import('@/chat/composer/plainChatMode')), ...(await import('@/core/decisionCopy')) }
}

test('whoever switched encryption on again finds it on after a crash', async () => {
  emptyDatabases()
  const first = await openPage()
  first.setPlainChatMode(...chat, true)
  await untilInDatabase('tremzor.plain-chat', '"1"')
  const browserDies = localStorageOnDisk()
  first.setPlainChatMode(...chat, false)
  await untilInDatabase('tremzor.plain-chat', '"0"')
  browserDies()
  const second = await openPage()
  expect(second.isPlainChatMode(...chat)).toBe(true)
  await second.decisionsRestored()
  expect(second.isPlainChatMode(...chat)).toBe(false)
})
