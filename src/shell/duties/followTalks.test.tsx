import { afterEach, expect, test, vi } from 'vitest'
import { isCallMicOn, onCallChange } from '@/calls/engineDoor'
import { isOverheard, noteRecording } from '@/core/recordings'
import { patchDeskState, resetDeskState } from '@/link/desk/deskState'
import { setLinkVoice } from '@/link/desk/voice'
import { followTalks } from '@/shell/duties/followTalks'

vi.mock('@/calls/engineDoor', () => ({
  isInCall: vi.fn(() => true),
  isCallMicOn: vi.fn(() => false),
  isCallAnswered: vi.fn(() => true),
  onCallChange: vi.fn(),
}))
vi.mock('@/link/desk/voice', () => ({ setLinkVoice: vi.fn(() => Promise.resolve(null)) }))

afterEach(() => vi.restoreAllMocks())

test('whoever is helped over Link hears nothing of a call that is answered meanwhile', async () => {
  followTalks()
  const callChanges = vi.mocked(onCallChange).mock.calls[0]![0]
  patchDeskState({ role: 'host', micOn: true })
  callChanges() // it rings
  expect(setLinkVoice).not.toHaveBeenCalled()
  vi.mocked(isCallMicOn).mockReturnValue(true)
  callChanges()
  await expect.poll(() => vi.mocked(setLinkVoice).mock.calls).toEqual([[false]])
  expect(document.body.textContent).toContain('в Линке вас больше не слышно')
  resetDeskState()
})

test('a call in another tab ends a recording here, and none begins until nobody hears him there', async () => {
  vi.mocked(isCallMicOn).mockReturnValue(false)
  const calls = { name: 'tremzor-heard:other' }
  let hangUp = () => {}
  const locks = {
    query: () => Promise.resolve({ held: [calls] }),
    request: (_name: string, _options: object, granted: () => void) => (hangUp = granted),
  }
  vi.spyOn(navigator, 'locks', 'get').mockReturnValue(locks as unknown as LockManager)
  followTalks()
  const interrupt = vi.fn()
  noteRecording(interrupt)
  window.dispatchEvent(new StorageEvent('storage', { key: 'tremzor:talk-begins', newValue: '1' }))
  expect(interrupt).toHaveBeenCalled()
  await vi.waitFor(() => expect(isOverheard()).toBe(true))
  hangUp()
  expect(isOverheard()).toBe(false)
})
