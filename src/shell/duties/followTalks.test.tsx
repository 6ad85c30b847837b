import { expect, test, vi } from 'vitest'
import { isCallMicOn, onCallChange } from '@/calls/engineDoor'
import { patchDeskState, resetDeskState } from '@/link/desk/deskState'
import { setLinkVoice } from '@/link/desk/voice'
import { followTalks } from '@/shell/duties/followTalks'

vi.mock('@/calls/engineDoor', () => ({
  isInCall: vi.fn(() => true),
  isCallMicOn: vi.fn(() => false),
  onCallChange: vi.fn(),
}))
vi.mock('@/link/desk/voice', () => ({ setLinkVoice: vi.fn(() => Promise.resolve(null)) }))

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
