import { beforeEach, expect, test } from 'vitest'
import { newCall } from '@/calls/lifecycle/call'
import type { CallSession } from '@/calls/lifecycle/callSession'
import { currentCall, endLocally, setCurrentCall } from '@/calls/lifecycle/currentCall'
import { newCallView, patchCallView, useCallView } from '@/callui/callView'
import { callActions } from '@/callui/window/callActions'
import { followCall } from '@/callui/window/followCall'

beforeEach(() => patchCallView(newCallView()))

test.each([
  ['silent in the call that comes of it when both call at once', true, false],
  ['heard again in the next call', undefined, true],
] as const)('whoever switches his microphone off while it rings is %s', (_, crossed, micOn) => {
  const session = { peerJid: 'anna@kavinta.test', media: ['audio'], state: 'ringing', startedAt: 0 } as const
  const begin = (call: Pick<CallSession, 'id' | 'direction' | 'crossed'>) =>
    setCurrentCall(newCall({ ...session, ...call }, 'initiator'))
  followCall()
  begin({ id: 'own', direction: 'outgoing' })
  callActions.toggleMic()
  endLocally(currentCall()!, 'ended')
  begin({ id: 'hers', direction: 'incoming', ...(crossed && { crossed }) })
  expect(useCallView.getState()).toMatchObject({ micOn, silencesRooms: !micOn })
  endLocally(currentCall()!, 'ended')
})
