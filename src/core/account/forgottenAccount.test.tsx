import { expect, test, vi } from 'vitest'
import { emptyDatabases } from '@/core/testing/emptyDatabases'
import { localStorageOnDisk, untilInDatabase } from '@/core/testing/killedBrowser'

const ITEM = 'tremzorchat-account'
const alice = { user: 'alice', domain: '', password: 'пароль-7', rememberPassword: true, autoLogin: true }

function openPage() {
  vi.resetModules()
  return import('@/core/account/savedAccount')
}

test.each([
  ['signed out', { ...alice, autoLogin: false }, expect.objectContaining({ autoLogin: false })],
  ['had his password forgotten', null, null],
])('whoever %s is not signed in again after a crash', async (_name, decision, left) => {
  localStorage.clear()
  emptyDatabases()
  const first = await openPage()
  await first.saveAccount(alice)
  const browserDies = localStorageOnDisk()
  await first.saveAccount(decision)
  await untilInDatabase(ITEM, JSON.stringify({ text: localStorage.getItem(ITEM) }))

  browserDies()
  const second = await openPage()
  expect((await second.loadProfile()).account).toEqual(left)

  // Who signs in by hand before anybody has looked at the copy is the newer one.
  browserDies()
  const third = await openPage()
  await third.saveAccount({ ...alice, user: 'bob' })
  expect((await third.loadProfile()).account).toMatchObject({ user: 'bob' })
})
