import { expect, test, vi } from 'vitest'
import { prepareMedia } from '@/calls/jingle/prepareMedia'
import { newCall } from '@/calls/lifecycle/call'
import { endLocally, setCurrentCall } from '@/calls/lifecycle/currentCall'
import type { PeerMediaHooks } from '@/calls/peer/peerMediaSession'
import { CallTonePlayer } from '@/calls/sound/tonePlayer'

const { peer } = vi.hoisted(() => ({
  peer: { hooks: {} as PeerMediaHooks, pc: { connectionState: 'new' } },
}))
vi.mock('@/calls/ice/discoverIceServers', () => ({ discoverIceServers: () => Promise.resolve([]) }))
vi.mock('@/calls/lifecycle/callVoice', async (original) => ({ ...(await original<object>()), hasVoice: () => true }))
vi.mock('@/calls/peer/peerMediaSession', () => ({
  PeerMediaSession: class {
    pc = peer.pc
    constructor(_servers: unknown, hooks: PeerMediaHooks) {
      peer.hooks = hooks
    }
    getLocalMedia = () => Promise.resolve({ getTracks: () => [], getAudioTracks: () => [] })
    sampleStats = () => Promise.resolve(null)
    close = () => {}
  },
}))

test('the tone of connecting ends once the voice may pass, which is later than its way is found', async () => {
  vi.useFakeTimers()
  const play = vi.spyOn(CallTonePlayer.prototype, 'play')
  const session = { id: 'c1', peerJid: 'b@x', media: ['audio'], state: 'connecting', startedAt: 0 } as const
  const call = newCall({ ...session, direction: 'outgoing' }, 'initiator', 'b@x/tremzorchat.1')
  setCurrentCall(call)
  await prepareMedia(call)
  peer.pc.connectionState = 'connecting'
  peer.hooks.onIceConnectionState?.('connected')
  peer.pc.connectionState = 'connected'
  peer.hooks.onConnectionState?.('connected')
  play.mockClear()
  await vi.advanceTimersByTimeAsync(10_000)
  expect(play).not.toHaveBeenCalled()
  endLocally(call, 'ended')
  vi.useRealTimers()
})
