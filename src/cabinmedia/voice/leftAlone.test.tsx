import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { mujiElement } from '@/cabinmedia/presence/cabinElement'
import { handleMucCallPresence } from '@/cabinmedia/presence/readRoomVoice'
import { currentStay, newStay, setCurrentStay } from '@/cabinmedia/voice/currentStay'
import { announceInChat } from '@/cabinmedia/voice/joinVoice'
import { followCompany } from '@/cabinmedia/voice/leftAlone'
import { leaveVoice } from '@/cabinmedia/voice/leaveVoice'
import { followMembers } from '@/cabinmedia/voice/membership'
import type { PeerSession } from '@/cabinmedia/voice/peerSession'
import type { Stay } from '@/cabinmedia/voice/stay'
import { emitVoice } from '@/cabinmedia/voice/voiceEvents'
import { clearToasts, toastRoot } from '@/core/notify/toast'
import { useSession } from '@/core/session/sessionStore'
import { xml } from '@/xmpp/client/createXmppClient'
import { androidNotifications } from '@/xmpp/ports'
import { plug } from '@/xmpp/testing/plug'

beforeEach(() => void vi.useFakeTimers())
afterEach(async () => {
  await leaveVoice()
  useSession.getState().reset()
  clearToasts()
  vi.useRealTimers()
})

const GROUP = 'dacha@groups.kavinta.test'
const comes = ({ room }: Stay) => handleMucCallPresence(xml('presence', { from: `${room}/boris` }, mujiElement(room)))
const hangsUp = ({ room }: Stay) => handleMucCallPresence(xml('presence', { from: `${room}/boris` }))
/** His voice still comes. */
const fallsOut = (stay: Stay) => {
  const webrtc = { close() {}, remoteStream: {}, pc: { connectionState: 'connected' } }
  const boris = { stay, sid: 'boris', nick: 'boris', away: {}, webrtc, timers: {} } as unknown as PeerSession
  stay.peers.set('boris', boris)
  hangsUp(stay)
}
const callsIn = () => void announceInChat().catch(() => {})
const losesLine = (stay: Stay) => {
  stay.offline = true
  emitVoice()
}

function enter(room: string): Stay {
  for (const nick of ['anna', 'boris']) useSession.getState().setMucOccupant(room, nick, true)
  const stay = newStay(room, 'anna', {}, () => {})
  Object.assign(stay, { entered: true, joining: false })
  setCurrentStay(stay)
  followMembers(stay)
  followCompany(stay)
  return stay
}

const waits = (minutes: number) => () => vi.advanceTimersByTimeAsync(minutes * 60_000)

test.each<[what: string, room: string, steps: ((stay: Stay) => unknown)[], isIn: boolean]>([
  ['the others have hung up', GROUP, [comes, hangsUp], false],
  ['nobody has come yet', GROUP, [waits(7)], true],
  ['nobody comes', GROUP, [waits(9)], false],
  ['he calls the others before that', GROUP, [waits(7), callsIn, waits(7)], true],
  ['somebody comes back', GROUP, [comes, hangsUp, comes], true],
  ['somebody has only lost his line', GROUP, [comes, fallsOut], true],
  ['he has lost his own', GROUP, [comes, hangsUp, losesLine], true],
  ['he calls the others once more', GROUP, [comes, hangsUp, callsIn], true],
  ['it is a cabin', 'music-1@groups.kavinta.test', [comes, hangsUp], true],
])('whoever is left in a call is heard no more after a minute, unless somebody may come: %s', async (...row) => {
  const [, room, steps, isIn] = row
  const stay = enter(room)
  for (const step of steps) {
    await step(stay)
    await vi.advanceTimersByTimeAsync(40_000)
  }
  await vi.advanceTimersByTimeAsync(25_000)
  expect(currentStay() === stay).toBe(isIn)
  expect(toastRoot().textContent.includes('звонок группы завершён')).toBe(!isIn)
})

test('whoever waits alone with his phone in the pocket hears who comes in', () => {
  const told: string[] = []
  plug(androidNotifications.incoming, ({ body }) => Promise.resolve(void told.push(body)))
  const stay = enter(GROUP)
  vi.spyOn(document, 'hidden', 'get').mockReturnValue(true)
  onTestFinished(() => void vi.restoreAllMocks())
  for (const step of [comes, comes]) step(stay)
  expect(told).toEqual(['В звонке с вами: boris'])
})
