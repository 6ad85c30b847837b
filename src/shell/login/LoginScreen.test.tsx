import { act } from 'react'
import { expect, onTestFinished, test, vi } from 'vitest'
import { mount } from '@/look/testing/mount'
import { LoginScreen } from '@/shell/login/LoginScreen'

test('whoever waits for a database that never answers learns what to do, and gets the form in the end', async () => {
  vi.useFakeTimers()
  class SilentRequest extends EventTarget {}
  vi.stubGlobal('IDBRequest', SilentRequest)
  vi.stubGlobal('indexedDB', { open: () => new SilentRequest() })
  const account = { user: 'anna', domain: 'kavinta.test', sealedPassword: 'sealed:AAAA' }
  localStorage.setItem('tremzorchat-account', JSON.stringify(account))
  const close = mount(<LoginScreen />)
  onTestFinished(() => {
    close()
    vi.useRealTimers()
    vi.unstubAllGlobals()
  })
  const after = async (ms: number) => {
    await act(() => vi.advanceTimersByTimeAsync(ms))
    return document.body.textContent
  }
  expect(await after(7000)).toContain('Загрузка профиля…')
  expect(await after(1000)).toContain('откройте снова')
  await after(37_000)
  expect(document.querySelector('input')!.value).toBe('anna')
})
