import { afterEach, expect, test, vi } from 'vitest'
import { toastRoot } from '@/core/notify/toast'
import { isOverheard } from '@/core/recordings'
import { getDeskState } from '@/link/desk/deskState'
import { setLinkVoice } from '@/link/desk/voice'
import { openDesk } from '@/link/testing/openDesk'

afterEach(() => vi.unstubAllGlobals())

test('whoever is heard in a call, or answers one while his microphone opens, isn’t heard in Link too', async () => {
  const { link, channel } = openDesk('host')
  const replaceTrack = vi.fn(() => Promise.resolve())
  const voice = { sender: { replaceTrack, track: null }, receiver: { track: { kind: 'audio' } } }
  Object.assign(link.connection!, { getTransceivers: () => [voice] })
  const track = Object.assign(new EventTarget(), { kind: 'audio', stop: vi.fn() })
  let answerCall = () => {}
  const getUserMedia = vi.fn(() => {
    answerCall()
    return Promise.resolve({ getTracks: () => [track] })
  })
  vi.stubGlobal('navigator', { mediaDevices: { getUserMedia } })
  let hangUp = isOverheard.connect(() => true)
  const why = 'Вас слышат в разговоре. Выключите там микрофон – и говорите в Линке.'
  expect([await setLinkVoice(true), getUserMedia.mock.calls.length]).toEqual([why, 0])

  hangUp()
  answerCall = () => void (hangUp = isOverheard.connect(() => true))
  expect([await setLinkVoice(true), track.stop.mock.calls.length]).toEqual([why, 1])
  expect([getDeskState().micOn, replaceTrack.mock.calls.length]).toEqual([false, 0])

  hangUp()
  answerCall = () => {}
  expect([await setLinkVoice(true), getDeskState().micOn]).toEqual([null, true])

  // As long as there is another microphone, he is heard on.
  track.dispatchEvent(new Event('ended'))
  await vi.waitFor(() => expect(replaceTrack).toHaveBeenCalledTimes(2))
  await vi.waitFor(() => expect(getDeskState().micOn).toBe(true))
  getUserMedia.mockRejectedValue(new Error('none left'))
  track.dispatchEvent(new Event('ended'))
  await vi.waitFor(() => expect(toastRoot().textContent).toContain('Микрофон не открылся: вас не слышат'))
  expect(getDeskState().micOn).toBe(false)
  expect(channel.sent.at(-1)).toEqual({ t: 'voice', on: false })
})
