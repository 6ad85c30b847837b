import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { mujiElement } from '@/cabinmedia/presence/cabinElement'
import { handleMucCallPresence } from '@/cabinmedia/presence/readRoomVoice'
import { dropCountedNick, newStay, occupantJid, readyMembers, setCurrentStay } from '@/cabinmedia/voice/currentStay'
import { followTrust } from '@/cabinmedia/voice/followTrust'
import { leaveVoice } from '@/cabinmedia/voice/leaveVoice'
import { dropAbsentMembers, followMembers } from '@/cabinmedia/voice/membership'
import { onPeerJingle } from '@/cabinmedia/voice/offerAndAnswer'
import type { PeerSession } from '@/cabinmedia/voice/peerSession'
import type { Stay } from '@/cabinmedia/voice/stay'
import { announce } from '@/core/appBus'
import { NS } from '@/core/namespaces'
import { useSession } from '@/core/session/sessionStore'
import { refuseInRoom } from '@/crypto/trust/roomPeople'
import { addRoomRecipient } from '@/crypto/trust/roomRecipients'
import { type Element, xml } from '@/xmpp/client/createXmppClient'

const room = 'music-1@groups.test'
const noTracks = { getTracks: () => [], getAudioTracks: () => [], getVideoTracks: () => [] } as unknown as MediaStream

const presence = (nick: string, ...children: Element[]) =>
  handleMucCallPresence(xml('presence', { from: `${room}/${nick}` }, ...children))
const talks = (nick: string) => presence(nick, mujiElement(room))
const leaves = (nick: string, ...codes: string[]) =>
  handleMucCallPresence(
    xml(
      'presence',
      { from: `${room}/${nick}`, type: 'unavailable' },
      xml('x', { xmlns: NS.MUC_USER }, ...codes.map((code) => xml('status', { code }))),
    ),
  )

let called: string[] = []

function enter(): Stay {
  const stay = newStay(room, 'anna', {}, (nick) => called.push(nick))
  Object.assign(stay, { entered: true, joining: false, localStream: noTracks })
  setCurrentStay(stay)
  followMembers(stay)
  return stay
}

/** A session whose media still flows. */
function connect(stay: Stay, nick: string): void {
  const peer = {
    stay,
    nick,
    sid: nick,
    occupantJid: occupantJid(stay, nick),
    person: `${nick}@kavinta.test`,
    state: 'active',
    everConnected: true,
    webrtc: { close() {}, remoteStream: noTracks, pc: { connectionState: 'connected' } },
    timers: {},
  } as unknown as PeerSession
  stay.peers.set(nick, peer)
  stay.byOccupant.set(peer.occupantJid, peer)
}

const sessionsOf = (stay: Stay) => [...stay.peers.values()].map(({ nick, away }) => (away ? `${nick} away` : nick))

beforeEach(() => {
  vi.useFakeTimers()
  useSession.getState().reset()
  for (const nick of ['anna', 'boris', 'vera']) useSession.getState().setMucOccupant(room, nick, true)
  called = []
})
afterEach(async () => {
  await leaveVoice()
  vi.useRealTimers()
})

test('who leaves since he doesn’t hear somebody finds him in the call when he comes back', async () => {
  talks('boris')
  talks('vera')
  dropCountedNick(enter(), 'boris')
  leaves('vera')
  await leaveVoice()
  expect(readyMembers(enter())).toEqual(['boris'])
})

test('a broken line is waited for, but whoever is put out hears nothing more', () => {
  const stay = enter()
  for (const nick of ['boris', 'vera']) connect(stay, nick)
  leaves('boris', '307', '333')
  leaves('vera', '307')
  expect(sessionsOf(stay)).toEqual(['boris away'])
  leaves('boris', '301')
  expect(sessionsOf(stay)).toEqual([])
})

test('who is refused in the middle of a call hears nothing more, also while his own line is down', () => {
  const account = 'anna@kavinta.test'
  useSession.setState({ jid: account })
  talks('boris')
  const stay = enter()
  followTrust(stay)
  for (const nick of ['boris', 'vera', 'olga']) {
    addRoomRecipient(account, room, `${nick}@kavinta.test`)
    connect(stay, nick)
  }
  leaves('vera', '333')
  refuseInRoom(account, room, ['boris@kavinta.test', 'vera@kavinta.test'])
  expect(sessionsOf(stay)).toEqual(['olga'])
  expect(called).toEqual(['boris']) // to be refused as anybody else
})

test('whoever came with a new device is called again once the user confirms it, but only if that was in the way', () => {
  const account = 'anna@kavinta.test'
  useSession.setState({ jid: account })
  const stay = enter()
  followTrust(stay)
  const origins = { boris: 'initial-authorization', vera: 'initial-deadline', olga: undefined } as const
  for (const [nick, failureOrigin] of Object.entries(origins)) {
    const person = `${nick}@kavinta.test`
    addRoomRecipient(account, room, person)
    useSession.getState().setMucOccupant(room, nick, true, `${person}/new`)
    connect(stay, nick)
    talks(nick)
    const peer = stay.peers.get(nick)!
    if (failureOrigin) Object.assign(peer, { state: 'failed', everConnected: false, failureOrigin })
  }
  for (const nick of Object.keys(origins))
    announce('tremzor-omemo-device-verified', { account, peer: `${nick}@kavinta.test` })
  expect(called).toEqual(['boris'])
})

test('who hangs up and goes on from a device that can’t reach us yet is called there; who leaves isn’t', async () => {
  const stay = enter()
  for (const nick of ['boris', 'vera']) {
    connect(stay, nick)
    talks(nick)
    await onPeerJingle(stay.peers.get(nick)!, xml('jingle', { action: 'session-terminate' }))
  }
  presence('vera')
  await vi.advanceTimersByTimeAsync(10_000)
  expect(called).toEqual(['boris'])
})

test('who left while our line was down isn’t taken for a broken session', () => {
  talks('boris')
  const stay = enter()
  for (const nick of ['boris', 'vera']) connect(stay, nick)
  dropAbsentMembers(stay)
  expect(sessionsOf(stay)).toEqual(['boris', 'vera away'])
})

test('of two offers that would cross only one is made, unless the other side never calls', async () => {
  enter()
  for (const nick of ['agata', 'boris']) talks(nick)
  expect(called).toEqual(['agata'])
  await vi.advanceTimersByTimeAsync(1000)
  expect(called).toEqual(['agata', 'boris'])
})

test('a member enters once, however often he tells something new', () => {
  const stay = enter()
  const at = () => stay.enteredAt.get(occupantJid(stay, 'boris'))
  talks('boris')
  const entered = at()
  connect(stay, 'boris')
  vi.advanceTimersByTime(1000)
  talks('boris')
  expect(at()).toBe(entered)
  presence('boris') // out of the voice, and in again
  talks('boris')
  expect(at()).toBe(entered! + 1000)
})
