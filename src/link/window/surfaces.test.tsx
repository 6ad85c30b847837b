import { act } from 'react'
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { useCabinSnapshot } from '@/cabins/list/useCabinSnapshot'
import { CallPip } from '@/callui/bar/CallPip'
import { confirmAction } from '@/core/ask/confirm'
import { minimizeCall } from '@/core/ports'
import { useSettings } from '@/core/settings/settingsStore'
import { patchDeskState, resetDeskState } from '@/link/desk/deskState'
import { acceptLinkRequest } from '@/link/session/acceptRequest'
import { endLinkSession } from '@/link/session/endSession'
import { IDLE_SESSION, type LinkSessionState, useLinkSession } from '@/link/session/sessionState'
import { openLinkPopupWindow } from '@/link/window/popupWindow'
import { LinkSurfaces } from '@/link/window/RequestGate'
import { ConfirmationDialog } from '@/look/dialogs/ConfirmationDialog'
import { button, mount, send } from '@/look/testing/mount'

vi.mock('@/link/session/acceptRequest', () => ({ acceptLinkRequest: vi.fn<() => string | null>(() => null) }))
vi.mock('@/link/session/endSession', () => ({ endLinkSession: vi.fn() }))

const notifyShow = vi.fn(() => Promise.resolve({ ok: true }))
const windowIsFocused = vi.fn(() => Promise.resolve(false))
const openLink = vi.fn()
let unmount = () => {}

beforeEach(() => {
  window.tremzorchat = { platform: 'win32', notifyShow, windowIsFocused }
  vi.spyOn(document, 'hasFocus').mockReturnValue(false)
  useSettings.setState({ showNotifications: true })
  unmount = mount(
    <>
      <LinkSurfaces onOpenLink={openLink} />
      <ConfirmationDialog />
    </>,
  )
})
afterEach(() => {
  unmount()
  act(() => useLinkSession.setState(IDLE_SESSION, true))
  vi.clearAllMocks()
  delete window.tremzorchat
})

const REQUEST = { phase: 'in', peer: 'boris@kavinta.test', peerName: 'Борис', peerKind: 'web', sid: 'sid1' } as const
const session = (fields: Partial<LinkSessionState>) =>
  act(async () => useLinkSession.setState({ ...IDLE_SESSION, ...REQUEST, ...fields }, true))

it('tells of each request once, while the window is away and the request still waits', async () => {
  await session({})
  await session({ note: 'anew' })
  expect(notifyShow).toHaveBeenCalledTimes(1)
  await session({ peer: 'vera@kavinta.test', sid: 'sid2' })
  expect(notifyShow).toHaveBeenCalledTimes(2)
  windowIsFocused.mockResolvedValueOnce(true)
  await session({ sid: 'sid3' })
  let answer = (_focused: boolean) => {}
  windowIsFocused.mockReturnValueOnce(new Promise((resolve) => (answer = resolve)))
  await session({ sid: 'sid4' })
  await session({ phase: 'idle' }) // withdrawn before the shell answers
  await act(async () => answer(false))
  expect(notifyShow).toHaveBeenCalledTimes(2)
})

it('the computer that is asked shows itself, or why it cannot', async () => {
  await session({})
  await vi.waitFor(() => expect(button('Разрешить просмотр')!.disabled).toBe(false), 2000)
  vi.mocked(acceptLinkRequest).mockReturnValueOnce('Время ожидания истекло')
  act(() => button('Разрешить просмотр')!.click())
  expect(openLink).not.toHaveBeenCalled()
  act(() => button('Разрешить с управлением')!.click())
  expect(vi.mocked(acceptLinkRequest).mock.calls).toEqual([[{ control: false }], [{ control: true }]])
  expect(openLink).toHaveBeenCalledOnce()
  const late = button('Отклонить')!
  useLinkSession.setState({ sid: 'sid9' }) // not drawn yet
  act(() => late.click())
  expect(endLinkSession).not.toHaveBeenCalled()
})

it('presses that were meant for something else let nobody in', async () => {
  vi.useFakeTimers()
  const isLive = () => !button('Разрешить с управлением')!.disabled
  const wait = (ms: number) => act(() => void vi.advanceTimersByTime(ms))
  await session({})
  for (let press = 0; press < 6; press++) {
    wait(250)
    send(button('Разрешить с управлением')!, new PointerEvent('pointerdown', { bubbles: true }))
    expect(isLive()).toBe(false)
  }
  expect(button('Отклонить')!.disabled).toBe(false)
  wait(700)
  expect(isLive()).toBe(true)
  await session({ peer: 'vera@kavinta.test', sid: 'sid2' }) // takes his place under the pointer
  expect(isLive()).toBe(false)
  vi.useRealTimers()
})

it('a session can be stopped while a dialog covers everything else', async () => {
  await session({ phase: 'up', trusted: 'control' })
  await act(async () => void confirmAction('Выйти?'))
  const stop = button('Остановить')!
  expect(stop.closest('[inert]')).toBeNull()
  expect(stop.closest('[role="status"]')!.textContent).toContain('Доверенный сеанс · Борис')
  act(() => stop.click())
  expect(endLinkSession).toHaveBeenCalledOnce()
  act(() => button('Отмена')!.click())
})

it('whoever closes the window learns that somebody still sees his screen', async () => {
  let shellSays = (_mode: string) => {}
  const onWindowMode = (listener: typeof shellSays) => ((shellSays = listener), () => {})
  Object.assign(window.tremzorchat!, { onWindowMode })
  await session({ phase: 'up' })
  for (const mode of ['minimized', 'shown', 'minimized', 'shown']) act(() => shellSays(mode))
  expect(notifyShow).toHaveBeenCalledTimes(1) // a helper may put it aside again and again
  expect(notifyShow).toHaveBeenLastCalledWith(expect.objectContaining({ title: 'Борис видит ваш экран' }))
  patchDeskState({ armed: true })
  act(() => shellSays('hidden'))
  expect(notifyShow).toHaveBeenLastCalledWith(
    expect.objectContaining({ title: 'Борис видит ваш экран и управляет им' }),
  )
  resetDeskState()
})

it('its own window ends the session when the user closes it, and not when the program does', () => {
  const closed = vi.fn()
  const popup = () => {
    const page = document.implementation.createHTMLDocument()
    const win = Object.assign(new EventTarget(), { document: page, closed: false, focus: vi.fn(), close: vi.fn() })
    vi.spyOn(window, 'open').mockReturnValueOnce(win as unknown as Window)
    return { win, opened: openLinkPopupWindow('Link – Борис', closed)! }
  }
  const first = popup()
  first.opened.close()
  first.win.dispatchEvent(new Event('pagehide'))
  expect([closed.mock.calls.length, first.win.close.mock.calls.length]).toEqual([0, 1])
  const second = popup()
  second.win.dispatchEvent(new Event('pagehide'))
  second.opened.close()
  expect(closed).toHaveBeenCalledOnce()
  const third = popup()
  dispatchEvent(new Event('pagehide')) // the program reloads
  expect([closed.mock.calls.length, third.win.close.mock.calls.length]).toEqual([1, 1])
  vi.spyOn(window, 'open').mockReturnValueOnce(null)
  expect(openLinkPopupWindow('Link', closed)).toBeNull()
})

it('whoever talks to others while he helps has the call and the microphone at hand in the window that covers them', async () => {
  vi.spyOn(window, 'open').mockReturnValueOnce(null)
  const shrink = vi.fn(() => true)
  const leave = minimizeCall.connect(shrink)
  const endCall = mount(
    <CallPip title="На линии" name="Борис">
      <button type="button">Положить трубку</button>
    </CallPip>,
  )
  await session({ phase: 'ask', peerKind: 'windows', caller: true, win: true })
  await vi.waitFor(() => expect(button('Положить трубку')!.closest('.link-window')).not.toBeNull(), 10_000)
  expect(button('Положить трубку')!.closest('[inert]')).toBeNull()
  expect(shrink).toHaveBeenCalledOnce()
  const microphone = () => document.querySelector('.link-window [aria-label="Микрофон"]')
  expect(microphone()).toBeNull()
  act(() => useCabinSnapshot.setState({ voice: 'on' }))
  expect(microphone()).not.toBeNull()
  act(() => useCabinSnapshot.setState({ voice: 'off' }))
  act(endCall)
  leave()
})
