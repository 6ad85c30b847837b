import { afterEach, expect, it, vi } from 'vitest'
import { emptyDatabases } from '@/core/testing/emptyDatabases'
import { accountReset } from '@/core/account/accountReset'
import { useSession } from '@/core/session/sessionStore'
import { useSettings } from '@/core/settings/settingsStore'
import { takeHeldItem } from '@/core/storedItem'
import {
  getPassportToken,
  isTokenOpening,
  passportTokenReady,
  savePassportSession,
} from '@/passport/binding/passportToken'

afterEach(() => vi.unstubAllGlobals())

const changeAccount = () => {
  for (const forget of accountReset) forget()
}

it('the token comes back with its account each time, and one whose key is gone leaves room for another', async () => {
  emptyDatabases()
  useSettings.getState().patch({ passportRelayUrl: 'https://relay.test' })
  useSession.setState({ jid: 'anna@a.test/phone' })
  savePassportSession('token-7')
  await vi.waitFor(() => expect(JSON.stringify(Object.entries(localStorage))).toContain('sealed:'))
  for (let time = 0; time < 2; time++) {
    changeAccount()
    expect(getPassportToken()).toBe('')
    await passportTokenReady()
    expect(getPassportToken()).toBe('token-7')
  }

  emptyDatabases()
  changeAccount()
  expect(isTokenOpening()).toBe(true)
  await passportTokenReady()
  expect(getPassportToken()).toBe('')
  expect(isTokenOpening()).toBe(false)
})

it('a full storage ends no binding', () => {
  useSettings.getState().patch({ passportRelayUrl: 'https://relay.test' })
  useSession.setState({ jid: 'vera@a.test/phone' })
  const full = vi.spyOn(localStorage, 'setItem').mockImplementation(() => {
    throw new DOMException('full', 'QuotaExceededError')
  })
  takeHeldItem('tremzor.passport.session:vera@a.test', '{}') // as after a crash
  savePassportSession('token-8')
  full.mockRestore()
  expect(getPassportToken()).toBe('token-8')
  useSession.setState({ jid: 'anna@a.test/phone' })
  expect(getPassportToken()).toBe('')
})
