import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import {
  playCallSound,
  playHangupSound,
  playMessageSound,
  previewSound,
  setRingVolumeLive,
  stopCallSound,
} from '@/core/notify/sounds'
import { SETTINGS_DEFAULTS } from '@/core/settings/defaults'
import { useSettings } from '@/core/settings/settingsStore'

/** Every player made, as the browser's would behave; `refusal` is its answer to playing. */
const players: FakePlayer[] = []
let refusal: Error | undefined

class FakePlayer {
  volume = 1
  loop = false
  paused = true
  ended = false
  readonly file: string
  constructor(file: string) {
    this.file = file
    players.push(this)
  }
  play() {
    this.paused = refusal !== undefined
    return refusal ? Promise.reject(refusal) : Promise.resolve()
  }
  pause() {
    this.paused = true
  }
}

const playing = () => players.filter(({ paused }) => !paused).map(({ file }) => file)

beforeEach(() => {
  vi.stubGlobal('Audio', FakePlayer)
})
afterEach(() => {
  stopCallSound()
  players.length = 0
  refusal = undefined
  useSettings.getState().patch(SETTINGS_DEFAULTS)
  vi.unstubAllGlobals()
})

test('a message sound takes the place of the last one', () => {
  playMessageSound()
  useSettings.getState().patch({ messageSoundId: 'unknown', msgVolume: 40 })
  playMessageSound()
  expect(playing()).toEqual(['sounds/msg-sonar.mp3'])
  expect(players.map(({ volume }) => volume)).toEqual([0.85, 0.4])
  useSettings.getState().patch({ soundOnMessage: false })
  playMessageSound()
  expect(players).toHaveLength(2)
  playMessageSound({ force: true })
  expect(players).toHaveLength(3)
})

test('the ringtone keeps playing, at the volume of the slider, until the call ends', () => {
  useSettings.getState().patch({ soundOnMessage: false }) // that is about messages
  playCallSound()
  playCallSound()
  previewSound('call-beacon', 'call')
  expect(players).toMatchObject([{ file: 'sounds/call-telemetry.mp3', loop: true, volume: 1 }])
  useSettings.getState().patch({ ringVolume: 30 })
  setRingVolumeLive()
  expect(players[0]?.volume).toBe(0.3)
  playHangupSound()
  expect(playing()).toEqual(['sounds/call-hangup.mp3'])
})

test('of two previews of ringtones the second one plays', () => {
  previewSound('call-beacon', 'call')
  previewSound('call-arpeggio', 'call')
  expect(playing()).toEqual(['sounds/call-arpeggio.mp3'])
})

test('a greeting that the browser refuses waits for the first key, once', async () => {
  vi.resetModules()
  const { playBootSound } = await import('@/core/notify/bootSound')
  refusal = new DOMException('no gesture yet', 'NotAllowedError')
  playBootSound()
  playBootSound()
  await Promise.resolve()
  expect(players).toHaveLength(1)
  refusal = undefined
  window.dispatchEvent(new Event('keydown'))
  window.dispatchEvent(new Event('pointerdown'))
  expect(players).toHaveLength(2)
  expect(playing()).toEqual(['sounds/boot-tremzor.mp3'])
})
