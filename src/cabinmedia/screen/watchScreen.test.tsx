import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { openCabin } from '@/cabinmedia/ports'
import { takeLinkEnd } from '@/cabinmedia/screen/openScreenLink'
import { screenPeers } from '@/cabinmedia/screen/screenPeer'
import { stopWatching, watchScreen } from '@/cabinmedia/screen/watchScreen'
import { cabinScreenState, setCabinPerson } from '@/cabinmedia/state/cabinMediaState'
import { parseCabinPresence } from '@/cabinmedia/presence/cabinPresence'
import type { PeerMediaHooks } from '@/calls/peer/peerMediaSession'
import { toastRoot } from '@/core/notify/toast'
import { useSession } from '@/core/session/sessionStore'
import type { XmppClient } from '@/xmpp/client/createXmppClient'
import { setXmpp } from '@/xmpp/client/sessionRuntime'
import { plug } from '@/xmpp/testing/plug'

const room = 'music-1@groups.test'
const links = vi.hoisted((): PeerMediaHooks[] => [])
const deliver = vi.hoisted(() => vi.fn(() => Promise.resolve(true)))

vi.mock('@/cabinmedia/link/deliverDescription', async (original) => ({
  ...(await original<object>()),
  deliverDescription: deliver,
}))
vi.mock('@/cabinmedia/screen/screenServers', () => ({ ensureScreenServers: async () => {}, screenServers: () => [] }))
vi.mock('@/calls/peer/peerMediaSession', () => ({
  PeerMediaSession: class {
    readonly pc = { addTransceiver() {}, connectionState: 'new' }
    readonly remoteStream = { getVideoTracks: () => [] }
    constructor(_servers: unknown, hooks: PeerMediaHooks) {
      links.push({
        onConnectionState: (state) => {
          this.pc.connectionState = state
          hooks.onConnectionState?.(state)
        },
      })
    }
    createOfferFromTransceivers = () => Promise.resolve({ type: 'offer', sdp: '' })
    close(): void {}
  },
}))

const shows = (screen: boolean) => setCabinPerson(room, 'boris', parseCabinPresence({ screen: screen ? '1' : '0' }))
const online = () => {
  useSession.getState().setOnline('anna@kavinta.test/desk')
  useSession.setState({ contacts: [{ jid: room, name: 'Гостиная', mucNick: 'anna', mucJoined: true }] })
}

beforeEach(() => {
  setXmpp({ on() {}, removeListener() {} } as unknown as XmppClient)
  plug(openCabin.room, () => room)
  online()
  shows(true)
  links.length = 0
})
afterEach(async () => {
  await stopWatching()
  screenPeers.clear()
  setXmpp(null)
  useSession.getState().reset()
})

test.each<[string, wasThere: boolean, stillShows: boolean, asked: number]>([
  ['a screen that he still shows is asked for again', true, true, 2],
  ['one that he shows no more isn’t', true, false, 1],
  ['nor one that never came', false, true, 1],
])('the line breaks: %s', async (_, wasThere, stillShows, asked) => {
  await watchScreen('boris')
  if (wasThere) links[0]!.onConnectionState!('connected')
  useSession.getState().setReconnecting()
  links[0]!.onConnectionState!('failed')
  expect(cabinScreenState().connectingNick).toBe(wasThere ? 'boris' : null)
  expect(toastRoot().textContent.includes('Показ экрана прервался')).toBe(!wasThere)
  await new Promise((resolve) => setTimeout(resolve, 20))
  expect(links).toHaveLength(1)
  shows(stillShows)
  online()
  await new Promise((resolve) => setTimeout(resolve, 20))
  expect(links).toHaveLength(asked)
  expect(cabinScreenState().connectingNick).toBe(asked > 1 ? 'boris' : null)
})

const arrives = () => Promise.resolve(true)

test.each<[string, request: () => Promise<boolean>, then?: () => void]>([
  ['isn’t answered', () => new Promise(() => {})],
  ['fails', () => Promise.reject(new Error('no key in time'))],
  ['is more than he can do yet', arrives, () => takeLinkEnd([...screenPeers.values()][0]!, 'failed-application')],
  ['leads to no picture', arrives, () => links[1]!.onConnectionState!('failed')],
])('after a break he is asked again when the first request %s', async (_, request, then) => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  await watchScreen('boris')
  links[0]!.onConnectionState!('connected')
  deliver.mockImplementationOnce(request)
  links[0]!.onConnectionState!('failed')
  await vi.advanceTimersByTimeAsync(10)
  then?.()
  await vi.advanceTimersByTimeAsync(10_000)
  expect(links).toHaveLength(3)
  expect(cabinScreenState().connectingNick).toBe('boris')
})

test('however often he was asked in vain, the next request has time for its answer', async () => {
  vi.useFakeTimers()
  onTestFinished(() => void vi.useRealTimers())
  await watchScreen('boris')
  links[0]!.onConnectionState!('connected')
  for (let n = 0; n < 25; n++) deliver.mockRejectedValueOnce(new Error('no key'))
  deliver.mockImplementationOnce(() => new Promise((resolve) => setTimeout(() => resolve(true), 5000)))
  links[0]!.onConnectionState!('failed')
  await vi.advanceTimersByTimeAsync(35_000)
  expect(links).toHaveLength(27)
})
