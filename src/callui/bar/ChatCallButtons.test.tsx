import { act } from 'react'
import { expect, test, vi } from 'vitest'
import { callPerson } from '@/calls/engineDoor'
import type { CallSession } from '@/calls/lifecycle/callSession'
import { ChatCallButtons } from '@/callui/bar/ChatCallButtons'
import { newCallView, patchCallView } from '@/callui/callView'
import { mount, send } from '@/look/testing/mount'

vi.mock('@/calls/engineDoor', async (original) => ({
  ...(await original<object>()),
  callPerson: vi.fn(() => Promise.resolve()),
}))

test('a press that was meant to hang up doesn’t call again when the call has just ended', async () => {
  vi.useFakeTimers()
  const call = { id: 'a', peerJid: 'boris@kavinta.test', state: 'active' } as CallSession
  patchCallView({ call, minimized: true })
  const unmount = mount(<ChatCallButtons peer={call.peerJid} />)
  const press = () => {
    const button = [...document.querySelectorAll('button')].at(-1)!
    send(button, new MouseEvent('click', { bubbles: true }))
  }
  act(() => patchCallView({ call: { ...call, state: 'ended' } }))
  press()
  await vi.advanceTimersByTimeAsync(400)
  press()
  expect(callPerson).not.toHaveBeenCalled()
  await vi.advanceTimersByTimeAsync(2500)
  press()
  expect(callPerson).toHaveBeenCalledOnce()
  await act(() => Promise.resolve())
  unmount()
  patchCallView(newCallView())
  vi.useRealTimers()
})
