import { expect, test, vi } from 'vitest'
import { emptyDatabases } from '@/core/testing/emptyDatabases'
import { localStorageOnDisk, untilInDatabase } from '@/core/testing/killedBrowser'

const me = 'anna@kavinta.test'
const boris = 'boris@kavinta.test'

async function openPage() {
  vi.resetModules()
  return {
    ...(await import('@/core/session/deletedHere')),
    ...(await import('@/core/session/hiddenChats')),
    ...(await import('@/core/decisionCopy')),
  }
}

test('a chat that was cleared and removed stays so after a crash', async () => {
  emptyDatabases()
  const first = await openPage()
  const browserDies = localStorageOnDisk()
  first.rememberDeleted(me, boris, [], 5000)
  first.hideChat(me, boris, { at: 5000 })
  await untilInDatabase('tremzor.deletedHere', '5000')
  await untilInDatabase('tremzor.noReturn', '5000')

  browserDies()
  const second = await openPage()
  expect(second.hiddenChatMarker(me, boris)).toBeUndefined()
  await second.decisionsRestored()
  expect([second.clearedUpTo(me, boris), second.hiddenChatMarker(me, boris)]).toEqual([5000, { at: 5000 }])
})

test('where local storage is full, a chat that was cleared and removed stays so, too', async () => {
  emptyDatabases()
  localStorage.clear()
  const full = vi.spyOn(localStorage, 'setItem').mockImplementation(() => {
    throw new DOMException('full', 'QuotaExceededError')
  })
  const first = await openPage()
  first.rememberDeleted(me, boris, [], 5000)
  first.hideChat(me, boris, { at: 5000 })
  await untilInDatabase('tremzor.deletedHere', '5000')
  await untilInDatabase('tremzor.noReturn', '5000')
  for (const isFull of [true, false]) {
    if (!isFull) full.mockRestore()
    const next = await openPage()
    await next.decisionsRestored()
    expect([next.clearedUpTo(me, boris), next.hiddenChatMarker(me, boris)]).toEqual([5000, { at: 5000 }])
  }
})
