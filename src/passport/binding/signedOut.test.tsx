import { beforeEach, expect, test, vi } from 'vitest'
import { emptyDatabases } from '@/core/testing/emptyDatabases'
import { localStorageOnDisk, untilInDatabase } from '@/core/testing/killedBrowser'

async function openPage() {
  vi.resetModules()
  const page = {
    ...(await import('@/core/decisionCopy')),
    ...(await import('@/core/session/sessionStore')),
    ...(await import('@/passport/binding/accountRecords')),
    ...(await import('@/passport/binding/forgetPassport')),
    ...(await import('@/xmpp/roster/keptNames')),
  }
  await page.decisionsRestored()
  page.useSession.getState().setConnecting('ivan@a.test')
  return page
}

beforeEach(() => {
  localStorage.clear()
  emptyDatabases()
})

test('a crash right after signing out brings back neither the names of the contacts nor the passport', async () => {
  const first = await openPage()
  first.useSession.getState().setContacts([{ jid: 'olga@a.test', name: 'Ольга', subscription: 'both' }])
  first.keepNames('people')
  first.writeOwnerValue(first.SESSION, 'token')
  await untilInDatabase('tremzor.kept', 'token')
  const browserDies = localStorageOnDisk()
  first.forgetNames()
  first.forgetPassport()
  await untilInDatabase('tremzor.kept', `${first.SESSION}:ivan@a.test":null`)

  browserDies()
  expect(JSON.stringify(localStorage)).toMatch(/Ольга.*token/)
  await openPage()
  expect(JSON.stringify(localStorage)).not.toMatch(/Ольга|token/)
})
