import { expect, test } from 'vitest'
import { callHasVideo } from '@/calls/devices/callVideo'
import { pickDevice } from '@/calls/devices/mediaDevices'
import { microphoneChangeVerdict } from '@/calls/devices/microphoneVerdict'

const inputs = (...devices: (string | [id: string, label: string])[]) =>
  devices.map((device) => {
    const [deviceId, label] = typeof device === 'string' ? [device, ''] : device
    return { deviceId, label, kind: 'audioinput' as const }
  })

test.each([
  ['usb', inputs('default', 'usb'), 'usb'],
  ['usb', inputs('default', 'other'), 'default'],
  ['default', inputs('other', 'communications'), 'communications'],
  ['', inputs('a', ['b', 'По умолчанию (USB)']), 'b'],
  ['', inputs('a', 'b'), 'a'],
  ['', inputs(''), 'default'],
  ['usb', [], 'usb'],
  ['', [], 'default'],
])('chosen: %j, present: %j → %j', (chosen, devices, picked) => {
  expect(pickDevice('audioinput', chosen, devices)).toBe(picked)
})

const track = { readyState: 'live', deviceId: 'usb', groupId: 'g1' } as const
const input = (deviceId: string, groupId = '') => ({ deviceId, groupId })
test.each([
  ['no microphone', null, 'usb', [input('usb')], null],
  ['hidden ids', track, 'usb', [input('')], null],
  ['it was unplugged', { ...track, readyState: 'ended' } as const, 'default', [input('x')], 'ended'],
  ['the chosen one is open', track, 'usb', [input('usb')], null],
  ['the same device under another id', track, 'other', [input('other', 'g1')], null],
  ['the chosen one is back', track, 'other', [input('other', 'g2')], 'chosen-back'],
  ['the usual one moved', track, 'default', [input('default', 'g2')], 'default-changed'],
  ['the chosen one is away, the usual one is open', track, 'gone', [input('default', 'g1')], null],
])('after a device change: %s', (_name, open, chosenId, present, verdict) => {
  expect(microphoneChangeVerdict({ track: open, chosenId, inputs: present })).toBe(verdict)
})

test('a peer that sends no picture shows none, whatever its old track says', () => {
  const seen = { camOn: false, screenOn: false, remoteTracks: [{ readyState: 'live', muted: false } as const] }
  expect(callHasVideo({ ...seen, peerVideo: undefined })).toBe(true)
  expect(callHasVideo({ ...seen, peerVideo: false })).toBe(false)
  expect(callHasVideo({ ...seen, peerVideo: false, screenOn: true })).toBe(true)
  expect(callHasVideo({ ...seen, peerVideo: true, remoteTracks: [{ readyState: 'live', muted: true }] })).toBe(false)
})
