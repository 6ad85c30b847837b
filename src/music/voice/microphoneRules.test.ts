import { expect, test, vi } from 'vitest'
import { newStay, setCurrentStay } from '@/cabinmedia/voice/currentStay'
import { roomCallManager } from '@/cabinmedia/voice/roomCallManager'
import { setModeration } from '@/cabins/moderation/moderationState'
import { refreshCabinModeration } from '@/cabins/moderation/watchModeration'
import { useSettings } from '@/core/settings/settingsStore'
import { type CabinStay, setCabinStay } from '@/music/session/cabinSession'
import {
  followModerator,
  giveMicBack,
  keepDeafSilence,
  pttDown,
  pttUp,
  setDeafened,
  setMicOn,
  startsMuted,
} from '@/music/voice/microphoneRules'

vi.mock('@/cabins/moderation/watchModeration')
vi.mock('@/cabinmedia/microphone/openMicrophone', () => ({ captureMicrophone: () => new Promise(() => {}) }))

const room = 'music-1@groups.test'
let cabin: CabinStay
let voice: ReturnType<typeof newStay>

/** In voice, and talking. */
function enter(): void {
  pttUp()
  useSettings.getState().patch({ cabinMicMuted: false, cabinPtt: false })
  const microphone = { readyState: 'live' }
  const localStream = { getAudioTracks: () => [microphone] } as unknown as MediaStream
  voice = Object.assign(
    newStay(room, 'anna', {}, () => {}),
    { entered: true, joining: false, micOn: true, localStream },
  )
  setCurrentStay(voice)
  cabin = {
    room,
    account: 'anna@a.test',
    voice: 'on',
    listenOnly: false,
    deafened: false,
    micHeld: false,
    sameAccount: () => true,
  } as CabinStay
  setCabinStay(cabin)
  setModeration({ room, status: 'legacy' })
}

function loseLine(): void {
  voice.reconnectDeadline = 1
  setModeration({ status: 'loading' })
  followModerator(cabin)
}
function moderationIsBack(): void {
  setModeration({ status: 'legacy' })
  followModerator(cabin)
}
function voiceIsBack(): void {
  delete voice.reconnectDeadline
  giveMicBack(cabin)
}
const talkByKey = () => useSettings.getState().patch({ cabinPtt: true })
const nothing = () => {}

test.each([
  ['spoke before', nothing, nothing, true],
  ['muted himself before', () => setMicOn(false), nothing, false],
  ['mutes himself meanwhile', nothing, () => setMicOn(false), false],
  ['opens it meanwhile', () => setMicOn(false), () => setMicOn(true), true],
  ['wants to hear nobody meanwhile', nothing, () => setDeafened(true), false],
  ['wants to hear the others again', () => setDeafened(true), () => setDeafened(false), true],
  ['holds the key to talk all the time', () => (talkByKey(), pttDown()), nothing, true],
  ['presses the key meanwhile', talkByKey, pttDown, true],
  ['lets the key go meanwhile', () => (talkByKey(), pttDown()), pttUp, false],
])('after a lost line the microphone is what the user wants, who %s', (_who, before, meanwhile, isOn) => {
  for (const [first, second] of [
    [moderationIsBack, voiceIsBack],
    [voiceIsBack, moderationIsBack],
  ] as const) {
    enter()
    before()
    loseLine()
    expect(roomCallManager.isMicOn).toBe(false)
    meanwhile()
    first()
    expect(roomCallManager.isMicOn).toBe(false)
    second()
    expect(roomCallManager.isMicOn).toBe(isOn)
  }
})

test('a microphone that is switched on before the voice is back comes on with it', () => {
  enter()
  setMicOn(false)
  loseLine()
  moderationIsBack()
  setMicOn(true)
  expect(roomCallManager.isMicOn).toBe(false)
  voiceIsBack()
  expect(roomCallManager.isMicOn).toBe(true)
})

test('a headset that is lost with the line is opened again, also when the line breaks once more meanwhile', () => {
  enter()
  loseLine()
  Object.assign(voice, { localStream: null })
  moderationIsBack()
  voiceIsBack()
  const { opening } = voice.microphone
  expect(opening).not.toBeNull()
  loseLine()
  moderationIsBack()
  voiceIsBack()
  expect(voice.microphone.opening).not.toBe(opening)
  expect(voice.microphone.opening).not.toBeNull()
})

test('while the moderation is silent after a break, it is asked until the microphone is back', async () => {
  vi.useFakeTimers()
  const asked = vi.mocked(refreshCabinModeration)
  asked.mockImplementation(() => {
    if (asked.mock.calls.length === 4) moderationIsBack()
    return Promise.resolve()
  })
  enter()
  loseLine()
  voiceIsBack()
  setModeration({ status: 'unavailable' })
  followModerator(cabin)
  for (const [seconds, times] of [
    [2, 1],
    [4, 2],
    [8, 3],
    [16, 4],
    [600, 4],
  ] as const) {
    expect(roomCallManager.isMicOn).toBe(times === 4 && seconds === 600)
    await vi.advanceTimersByTimeAsync(seconds * 1000)
    expect(asked).toHaveBeenCalledTimes(times)
  }
  vi.useRealTimers()
})

test('whoever heard nobody when his stay ended is silent in the next one', () => {
  enter()
  setDeafened(true)
  keepDeafSilence(cabin)
  expect(startsMuted({ ...cabin, deafened: false })).toBe(true)
})
