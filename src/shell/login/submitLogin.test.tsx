import { expect, onTestFinished, test, vi } from 'vitest'
import { PARTLY_LOADED } from '@/core/partMissing'
import { useSession } from '@/core/session/sessionStore'
import { featuresReady } from '@/shell/boot/featuresReady'
import { abandonLogin, submitLogin } from '@/shell/login/submitLogin'

vi.mock('@/shell/boot/featuresReady', async (original) => ({ ...(await original<object>()), featuresReady: vi.fn() }))

type Features = Awaited<ReturnType<typeof featuresReady>>

const login = (password: string) => submitLogin({ login: 'anna', password, domain: 'kavinta.test' })

test('only the newest try goes on once the program is there, and none that was given up', async () => {
  let arrive = (_features: Features) => {}
  vi.mocked(featuresReady).mockReturnValue(new Promise((resolve) => (arrive = resolve)))
  const connectXmpp = vi.fn(() => Promise.resolve(false))

  const tries = [login('first')]
  expect(useSession.getState().conn).toBe('connecting')
  abandonLogin()
  expect(useSession.getState().conn).toBe('idle')
  tries.push(login('second'))
  arrive({ connectXmpp } as unknown as Features)
  await Promise.all(tries)
  expect(connectXmpp.mock.calls).toEqual([[expect.objectContaining({ password: 'second' })]])
})

test('a load that fails is told to whoever still waits for it', async () => {
  vi.mocked(featuresReady).mockRejectedValue(new Error(PARTLY_LOADED))
  const given = login('x')
  abandonLogin()
  await given
  expect(useSession.getState()).toMatchObject({ conn: 'idle', error: null })
  await login('x')
  expect(useSession.getState()).toMatchObject({ conn: 'error', error: PARTLY_LOADED })
})

test('a load that hangs leaves a way on, and the sign-in still goes through when it comes', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  let arrive = (_features: Features) => {}
  vi.mocked(featuresReady).mockReturnValue(new Promise((resolve) => (arrive = resolve)))
  const connectXmpp = vi.fn(() => Promise.resolve(false))
  const signingIn = login('x')
  await vi.advanceTimersByTimeAsync(20_000)
  expect(useSession.getState()).toMatchObject({ conn: 'connecting', error: PARTLY_LOADED })
  arrive({ connectXmpp } as unknown as Features)
  await signingIn
  expect(connectXmpp).toHaveBeenCalledOnce()
})

test.each([
  ['в браузере', {}],
  [
    'на диске',
    { platform: 'win32', profileLoad: vi.fn(), profileSaveAccount: () => Promise.reject(new Error('ENOSPC')) },
  ],
])('who signs in while there is no room %s reads that, and is in', async (place, shell) => {
  vi.stubGlobal('tremzorchat', shell)
  vi.spyOn(localStorage, 'setItem').mockImplementation(() => {
    throw new Error('QuotaExceededError')
  })
  onTestFinished(() => void vi.unstubAllGlobals())
  onTestFinished(() => void vi.restoreAllMocks())
  useSession.setState({ error: null })
  vi.mocked(featuresReady).mockResolvedValue({ connectXmpp: () => Promise.resolve(true) } as unknown as Features)
  await login('x')
  expect(document.body.textContent).toContain(`Вход не запомнен: ${place} нет места.`)
  expect(useSession.getState().error).toBeNull()
})

test.each(['https://kavinta.test/', 'kavinta test', 'kavinta.test:99999'])(
  '%s is no domain to try for ever',
  async (domain) => {
    await submitLogin({ login: 'anna', password: 'x', domain })
    expect(useSession.getState().error).toContain('Домен сервера пишется одним именем')
  },
)
