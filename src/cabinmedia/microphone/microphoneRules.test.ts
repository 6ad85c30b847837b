import { expect, test } from 'vitest'
import { cabinMicPreferences } from '@/cabinmedia/microphone/cabinMicPreferences'
import { VoiceGate, type VoiceGateSettings } from '@/cabinmedia/microphone/gateRule'
import { microphoneStatus } from '@/cabinmedia/microphone/microphoneStatus'
import { mayRevive, nextRevival } from '@/cabinmedia/microphone/revivals'

const RATE = 48_000
const BLOCK = 128
const SETTINGS: VoiceGateSettings = { auto: true, threshold: -48, bypass: false, enabled: true }

/** Sends a tone of so many dB; answers the last level told, and how much of the last block passed. */
function hear(gate: VoiceGate, db: number, seconds: number) {
  const sample = 10 ** (db / 20)
  const input = new Float32Array(BLOCK).fill(sample)
  const output = new Float32Array(BLOCK)
  let level: ReturnType<VoiceGate['process']> = null
  for (let at = 0; at < (seconds * RATE) / BLOCK; at++) level = gate.process(input, output) ?? level
  return { ...level!, passed: output.at(-1)! / sample }
}

function openGate(change: Partial<VoiceGateSettings> = {}): VoiceGate {
  const gate = new VoiceGate(RATE, SETTINGS)
  gate.configure({ ...SETTINGS, ...change })
  return gate
}

test.each([
  ['a voice', -20, {}, 1],
  ['a quiet room', -65, {}, 0],
  ['a quiet room, with the key held', -65, { bypass: true }, 1],
  ['below a threshold of one’s own', -31, { auto: false, threshold: -30 }, 0],
  ['above it', -29, { auto: false, threshold: -30 }, 1],
])('%s at %d dB', (_what, db, change, passes) => expect(hear(openGate(change), db, 0.3).passed).toBeCloseTo(passes, 2))

test('a steady noise is learned, up to a bound, and forgotten when the microphone goes off', () => {
  const gate = openGate()
  expect(hear(gate, -45, 0.5).passing).toBe(true)
  expect(hear(gate, -45, 4)).toMatchObject({ passing: false, threshold: expect.closeTo(-33, 0) })
  expect(hear(gate, -25, 5)).toMatchObject({ passing: true, threshold: expect.closeTo(-28, 0) })
  gate.configure({ ...SETTINGS, enabled: false })
  expect(gate.process(new Float32Array(BLOCK).fill(1), new Float32Array(BLOCK))).toBeNull()
  gate.configure(SETTINGS)
  expect(hear(gate, -45, 0.1)).toMatchObject({ passing: true, threshold: expect.closeTo(-49, 0) })
})

test('the gate stays open between words, and shut until it is told', () => {
  const gate = new VoiceGate(RATE, SETTINGS)
  const output = new Float32Array(BLOCK)
  gate.process(new Float32Array(BLOCK).fill(0.5), output)
  expect(output.every((sample) => sample === 0)).toBe(true)
  gate.configure(SETTINGS)
  hear(gate, -20, 0.2)
  expect(hear(gate, -70, 0.15).passing).toBe(true)
  expect(hear(gate, -70, 0.2).passing).toBe(false)
})

test('settings that are missing or damaged are the usual ones', () => {
  const usual = {
    gain: 1,
    voiceThresholdDb: -48,
    noiseSuppression: true,
    echoCancellation: true,
    autoGainControl: false,
  }
  expect(cabinMicPreferences({})).toMatchObject({ ...usual, voiceThresholdAuto: true, pushToTalk: false })
  expect(cabinMicPreferences({ cabinMicGain: 7, cabinVoiceThresholdDb: -99.5 })).toMatchObject({
    gain: 3,
    voiceThresholdDb: -80,
  })
})

const confirmed = { autoGainControl: false, echoCancellation: true, noiseSuppression: true }
const applied = {
  wanted: { ...confirmed, gain: 2 },
  reported: confirmed as MediaTrackSettings,
  busy: false,
  refused: false,
  processed: true,
  gated: true,
}
test.each([
  [{}, 'applied', 'Настройки микрофона применены'],
  [{ busy: true, processed: false }, 'applying', 'Применяем настройки микрофона'],
  [{ processed: false }, 'partial', 'Усиление недоступно – используется исходный микрофон'],
  [{ refused: true }, 'failed', 'Не все настройки обработки удалось применить'],
  [{ reported: { echoCancellation: true } }, 'partial', 'Устройство не подтвердило все настройки обработки'],
])('status %o', (change, processing, message) =>
  expect(microphoneStatus({ ...applied, ...change })).toMatchObject({ processing, message }),
)

test('a microphone that is lost again and again stays off, until some time has passed', () => {
  const lostAt = (...times: number[]) => times.reduce(nextRevival, { since: 0, count: 0 })
  expect(mayRevive(lostAt(20_000, 21_000, 22_000))).toBe(true)
  expect(mayRevive(lostAt(20_000, 21_000, 22_000, 35_000))).toBe(false)
  expect(mayRevive(lostAt(20_000, 21_000, 22_000, 35_001))).toBe(true)
})
