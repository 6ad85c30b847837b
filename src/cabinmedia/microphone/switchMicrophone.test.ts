import { afterEach, expect, test, vi } from 'vitest'
import { captureMicrophone } from '@/cabinmedia/microphone/openMicrophone'
import { setMicOn } from '@/cabinmedia/microphone/switchMicrophone'
import { newStay, setCurrentStay } from '@/cabinmedia/voice/currentStay'
import { useSession } from '@/core/session/sessionStore'
import type { XmppClient } from '@/xmpp/client/createXmppClient'
import { setXmpp } from '@/xmpp/client/sessionRuntime'

vi.mock('@/cabinmedia/microphone/openMicrophone')
vi.mock('@/cabinmedia/voice/callAudioUse')

afterEach(() => {
  setCurrentStay(null)
  setXmpp(null)
  useSession.getState().reset()
})

const microphone = (readyState: MediaStreamTrackState) => {
  const track = Object.assign(new EventTarget(), { readyState, enabled: false, stop: vi.fn() })
  return { track, stream: { getAudioTracks: () => [track], getTracks: () => [track] } as unknown as MediaStream }
}

test('a headset that comes back while the line is broken is heard', async () => {
  const connect = () => setXmpp({} as XmppClient)
  connect()
  useSession.getState().setOnline('anna@kavinta.test/desk')
  const stay = newStay('hike@groups.kavinta.test', 'anna', {}, () => {})
  Object.assign(stay, { entered: true, joining: false, micOn: true, localStream: microphone('ended').stream })
  setCurrentStay(stay)
  const { track, stream } = microphone('live')
  vi.mocked(captureMicrophone).mockImplementation(() => {
    connect()
    return Promise.resolve(stream)
  })

  setMicOn(true)
  await vi.waitFor(() => expect(stay.localStream).toBe(stream))
  expect([track.enabled, stay.micOn, track.stop.mock.calls.length]).toEqual([true, true, 0])
})
