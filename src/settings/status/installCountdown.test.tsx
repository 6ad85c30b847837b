/*
 * Drives the install countdown and the status journal through the real status store, with fake
 * timers, a fake bridge and a mocked call check. The mounted Host counts as the view in which a
 * countdown can be stopped; without it none starts. The store and its module variables outlive a
 * test, so the order of the tests matters.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { isInCall } from '@/calls/engineDoor'
import { patchDeskState, resetDeskState } from '@/link/desk/deskState'
import { mount } from '@/look/testing/mount'
import {
  installOnceDownloaded,
  installUpdateNow,
  onBridgeUpdateState,
  useUpdateCountdownHost,
} from '@/settings/status/installCountdown'
import { useStatusStore } from '@/settings/status/statusStore'

vi.mock('@/calls/engineDoor', () => ({ isInCall: vi.fn(() => false) }))

const Host = () => {
  useUpdateCountdownHost()
  return null
}
const install = vi.fn(() => Promise.resolve({ ok: true }))
const shown = () => useStatusStore.getState().countdown
/**
 * The wish has to be set first: the "ready" report consumes it and starts the countdown.
 */
const download = () => {
  installOnceDownloaded(true)
  onBridgeUpdateState({ status: 'ready', version: '0.6.60' })
}
let close: () => void

beforeEach(() => {
  vi.useFakeTimers()
  window.tremzorchat = { updateInstall: install }
  close = mount(<Host />)
})
afterEach(() => {
  close()
  vi.mocked(isInCall).mockReturnValue(false)
  install.mockClear()
  vi.useRealTimers()
})

test('what the user downloaded is installed after five seconds', () => {
  download()
  expect(shown()).toBe(5)
  // Ticks at 1, 2, 3 and 4 s bring 5 down to 1; the fifth tick installs instead of showing 0.
  vi.advanceTimersByTime(4999)
  expect([shown(), install.mock.calls.length]).toEqual([1, 0])
  vi.advanceTimersByTime(1)
  expect([shown(), install.mock.calls.length]).toEqual([null, 1])
})

test('nothing is installed unasked, during a call, or where nobody could stop it', () => {
  onBridgeUpdateState({ status: 'ready', version: '0.6.60' })
  expect(shown()).toBeNull()

  download()
  // The call begins after the countdown did, so the first tick has to notice it and stop.
  vi.mocked(isInCall).mockReturnValue(true)
  vi.advanceTimersByTime(6000)
  expect(shown()).toBeNull()
  void installUpdateNow()
  expect(document.body.textContent).toContain(
    'Версия 0.6.60 скачана. Ставим только по нажатию и никогда во время звонка.',
  )
  vi.mocked(isInCall).mockReturnValue(false)

  patchDeskState({ role: 'host' }) // somebody helps over Link
  download()
  expect(shown()).toBeNull()
  resetDeskState()

  download()
  close()
  expect(shown()).toBeNull()
  vi.advanceTimersByTime(6000)
  expect(install).not.toHaveBeenCalled()
  // A press needs no host and no countdown, unlike the automatic path.
  void installUpdateNow()
  expect(install).toHaveBeenCalledOnce()
})

test('an installation that fails says so, once', async () => {
  const toasts = () => document.body.textContent.split('Обновление не установилось').length - 1
  install.mockResolvedValueOnce({ ok: false })
  await installUpdateNow()
  expect(toasts()).toBe(1)
  // The bridge reports its own error before it answers, so the store's update has changed and the
  // general toast is left out: the count stays 1.
  install.mockImplementationOnce(() => {
    onBridgeUpdateState({ status: 'error', message: 'Разрешите установку' })
    return Promise.resolve({ ok: false })
  })
  await installUpdateNow()
  expect(toasts()).toBe(1)
})

test('the journal counts repeats, and tells of a need once', () => {
  const { setNet } = useStatusStore.getState()
  const lines = () => useStatusStore.getState().journal.map(({ text, count }) => `${text} ${count}`)
  // Earlier tests have left lines in the journal; what follows is compared from here on.
  const before = lines().length
  setNet('online', false, null)
  setNet('reconnecting', false, null)
  setNet('error', false, 'Неверный логин или пароль')
  // The same state and the same need again add no line and raise no count.
  setNet('error', false, 'Неверный логин или пароль')
  setNet('online', false, null)
  for (let i = 0; i < 3; i++) useStatusStore.getState().note('check', 'я'.repeat(300))
  expect(lines().slice(before)).toEqual([
    'Вошли в сеть 1',
    'Переподключаемся 1',
    'Ошибка связи: Неверный логин или пароль 1',
    'Сервер не принял логин или пароль. Проверьте учётные данные. 1',
    'Связь вернулась 1',
    `${'я'.repeat(199)}… 3`,
  ])
  expect(JSON.parse(localStorage.getItem('tremzor.status.journal')!)).toHaveLength(before + 6)
})
