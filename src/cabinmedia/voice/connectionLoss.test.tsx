import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { loadRoomScreens } from '@/cabinmedia/meshDoor'
import { mujiElement } from '@/cabinmedia/presence/cabinElement'
import { handleMucCallPresence } from '@/cabinmedia/presence/readRoomVoice'
import { cabinScreenState, setCabinScreenRoom, setScreenSharing } from '@/cabinmedia/state/cabinMediaState'
import { followConnection, forgetDrop, leftOnDrop } from '@/cabinmedia/voice/connectionLoss'
import { currentStay, newStay, setCurrentStay } from '@/cabinmedia/voice/currentStay'
import { leaveVoice } from '@/cabinmedia/voice/leaveVoice'
import { cabinVoiceLink } from '@/cabinmedia/voice/voiceStatus'
import type { VoiceReturn } from '@/calls/voice/voiceOwnership'
import { NS } from '@/core/namespaces'
import { clearToasts, toastRoot } from '@/core/notify/toast'
import { useSession } from '@/core/session/sessionStore'
import { xml } from '@/xmpp/client/createXmppClient'
import { setLocalJid } from '@/xmpp/client/sessionRuntime'

beforeEach(() => {
  vi.useFakeTimers()
  useSession.getState().setOnline('anna@kavinta.test/desk')
  setLocalJid('anna@kavinta.test/desk')
  forgetDrop()
})
afterEach(async () => {
  await leaveVoice()
  useSession.getState().reset()
  setLocalJid(null)
  clearToasts()
  vi.useRealTimers()
})

function tellTalking(room: string, device: string, inCall = true): void {
  const talking = xml('talking', { xmlns: 'urn:tremzor:talking-device:1', device: `anna@kavinta.test/${device}` })
  const user = xml('x', { xmlns: NS.MUC_USER }, xml('status', { code: '110' }), talking)
  handleMucCallPresence(xml('presence', { from: `${room}/anna` }, inCall && mujiElement(room), user))
}

test.each([
  ['another device', 'phone', true, false],
  ['this device', 'desk', true, true],
  ['another device, before this one entered', 'phone', false, true],
])('the room says that the user talks there on %s', (_, device, inCall, isIn) => {
  const room = 'music-1@groups.kavinta.test'
  const stay = newStay(room, 'anna', {}, () => {})
  Object.assign(stay, { entered: true, joining: false })
  setCurrentStay(stay)
  followConnection(stay)
  tellTalking(room, device, inCall)
  expect(currentStay() === stay).toBe(isIn)
  expect(toastRoot().textContent.includes('Вы говорите с другого устройства')).toBe(!isIn)
})

const MINUTE = 60_000
const loseLine = () => useSession.getState().setReconnecting()

test.each<[asleepMs: number, breaks: 'before' | 'after', answer: VoiceReturn, asked: number, isIn: boolean]>([
  [MINUTE, 'before', 'resumed', 1, true],
  [MINUTE, 'before', 'replaced', 1, false], // the user went on talking on another device
  [6 * MINUTE, 'after', 'resumed', 0, false], // nor does he expect to be heard after a night
])('the device sleeps for %i ms, the line breaks %s that, and its right to speak is %s', async (...row) => {
  const [asleepMs, breaks, answer, asked, isIn] = row
  const resume = vi.fn(() => Promise.resolve(answer))
  const stay = newStay('music-1@groups.kavinta.test', 'anna', { rejoinMuc: () => new Promise(() => {}) }, () => {})
  const ownership = { current: () => false, release() {}, coordinated: true, resume }
  Object.assign(stay, { entered: true, joining: false, ownership })
  setCurrentStay(stay)
  followConnection(stay)
  await loadRoomScreens()
  setCabinScreenRoom(stay.room)
  setScreenSharing(true)

  if (breaks === 'before') loseLine()
  vi.setSystemTime(Date.now() + asleepMs)
  if (breaks === 'after') loseLine()
  await vi.advanceTimersByTimeAsync(breaks === 'before' ? 24_000 : 2000)
  useSession.getState().setOnline('anna@kavinta.test/desk')
  await vi.advanceTimersByTimeAsync(0)
  expect([resume.mock.calls.length, currentStay() === stay, leftOnDrop()]).toEqual([asked, isIn, !isIn])
  expect(cabinScreenState().sharing).toBe(isIn) // nor to be seen
})

test('nobody hears him from a lost line until he talks again, wherever that is', async () => {
  const room = 'music-1@groups.kavinta.test'
  const stay = newStay(room, 'anna', {}, () => {})
  const peer = { state: 'active', webrtc: { pc: { connectionState: 'connected', getSenders: () => [] } } }
  Object.assign(stay, { entered: true, joining: false, peers: new Map([['sid', peer]]) })
  setCurrentStay(stay)
  followConnection(stay)
  expect(cabinVoiceLink(room)).toBeNull()
  loseLine()
  expect(cabinVoiceLink(room)).toBe('reconnecting') // though the others' voices still come
  stay.peers.clear()
  await vi.advanceTimersByTimeAsync(24_000)
  expect(cabinVoiceLink(room)).toBe('lost')
  tellTalking(room, 'phone')
  expect(cabinVoiceLink(room)).toBeNull()
})
