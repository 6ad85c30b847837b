import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { callController } from '@/calls/lifecycle/callController'
import type { CallSession } from '@/calls/lifecycle/callSession'
import { newCallView, patchCallView, useCallView } from '@/callui/callView'
import type { ScreenShareChoice } from '@/callui/pickers/screenChoice'
import { callActions } from '@/callui/window/callActions'
import { startCallScreenShare } from '@/callui/window/shareScreen'
import { useSettings } from '@/core/settings/settingsStore'
import { wait } from '@/core/wait'
import { openNotifiedChat } from '@/xmpp/ports'

/** How long the camera takes to open. */
let opensMs: number

beforeEach(() => {
  vi.useFakeTimers()
  patchCallView(newCallView())
  let wanted = false
  let isOn = false
  vi.spyOn(callController, 'isCamOn').mockImplementation(() => isOn)
  vi.spyOn(callController, 'setCamOn').mockImplementation(async (on) => {
    wanted = on
    if (on) await wait(opensMs)
    isOn = wanted
  })
  return () => {
    vi.restoreAllMocks()
    vi.useRealTimers()
  }
})

async function pressAt(...moments: number[]): Promise<boolean> {
  for (const at of moments) setTimeout(() => void callActions.toggleCam(), at)
  await vi.advanceTimersByTimeAsync(3000)
  return useCallView.getState().camOn
}

test.each([20, 100, 180, 250, 600])('three quick presses leave a camera on that opens in %i ms', async (ms) => {
  opensMs = ms
  expect(await pressAt(0, 175, 260)).toBe(true)
  expect(await pressAt(0)).toBe(false)
  expect(await pressAt(0, ms + 10)).toBe(false)
})

test('a screen that doesn’t come says so, unless the call ended meanwhile', async () => {
  const call = { id: 'a', state: 'active' } as CallSession
  const current = vi.spyOn(callController, 'current', 'get')
  vi.spyOn(callController, 'screenShareBlocked').mockReturnValue(null)
  vi.spyOn(callController, 'startScreenShare').mockImplementation(() => wait(3000).then(() => false))
  const toastAfter = async (meanwhile: CallSession | null) => {
    current.mockReturnValue(call)
    void startCallScreenShare({ resolution: '1080p' } as ScreenShareChoice)
    current.mockReturnValue(meanwhile)
    await vi.advanceTimersByTimeAsync(3000)
    return document.querySelector('.toast-text')?.textContent
  }
  expect(await toastAfter(null)).toBeUndefined()
  expect(await toastAfter(call)).toContain('Экран не показан')
})

test.each([
  ['is silent at the end', false, 1, true],
  ['was silent for a while', false, 2, false],
  ['was silent in the cabin before', true, 2, true],
])('whoever %s begins like that in the next cabin or group', (_who, before, presses, muted) => {
  useSettings.getState().patch({ cabinMicMuted: before })
  for (let press = 0; press < presses; press++) callActions.toggleMic()
  expect(useSettings.getState().cabinMicMuted).toBe(muted)
})

test('«В чат» leads to the chat of whom one talks with, whichever was open', () => {
  const opened = vi.fn<(peer: string) => void>()
  onTestFinished(openNotifiedChat.connect(opened))
  patchCallView({ call: { id: 'a', state: 'active', peerJid: 'boris@kavinta.test' } as CallSession })
  callActions.toChat()
  expect(useCallView.getState().minimized).toBe(true)
  expect(opened).toHaveBeenCalledExactlyOnceWith('boris@kavinta.test')
})
