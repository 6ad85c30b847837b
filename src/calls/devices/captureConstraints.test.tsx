import { beforeEach, expect, test, vi } from 'vitest'
import { callMediaConstraints, microphoneConstraints } from '@/calls/devices/captureConstraints'
import { applyAudioOutput } from '@/calls/devices/mediaDevices'
import { useSettings } from '@/core/settings/settingsStore'

const device = (kind: MediaDeviceKind, deviceId: string, label: string) => ({ kind, deviceId, label })
/** What was opened; each opening lets the browser tell the names. */
let opened: MediaStreamConstraints[]

beforeEach(() => {
  opened = []
  useSettings.getState().patch({ audioInputId: 'default', audioOutputId: 'default', noiseSuppression: 'normal' })
  vi.stubGlobal('navigator', {
    mediaDevices: {
      enumerateDevices: () => {
        const label = opened.length > 0 ? 'USB' : ''
        return Promise.resolve([device('audioinput', 'usb', label), device('audiooutput', 'speaker', label)])
      },
      getUserMedia: (asked: MediaStreamConstraints) => {
        opened.push(asked)
        return Promise.resolve({ getTracks: () => [] })
      },
    },
  })
})

test('voice messages open no camera; a chosen device is looked for in the list', async () => {
  const setSinkId = vi.fn((_id: string) => Promise.resolve())
  const element = { setSinkId } as unknown as HTMLAudioElement
  await applyAudioOutput(element)
  expect(await microphoneConstraints()).toMatchObject({ audio: { deviceId: { ideal: 'default' } }, video: false })
  expect(opened).toEqual([])

  useSettings.getState().patch({ audioInputId: 'gone', audioOutputId: 'speaker', noiseSuppression: 'off' })
  await applyAudioOutput(element)
  expect(setSinkId.mock.calls).toEqual([[''], ['speaker']])
  expect(await microphoneConstraints()).toMatchObject({
    audio: { deviceId: { ideal: 'usb' }, noiseSuppression: false, echoCancellation: true },
  })
  expect(opened).toHaveLength(1)
})

test('phones start with the rear camera, unless another one was chosen', async () => {
  vi.stubGlobal('matchMedia', () => ({ matches: true }))
  Object.assign(document.documentElement.dataset, { platform: 'web', mobile: '1' })
  expect((await callMediaConstraints(true)).video).toMatchObject({ facingMode: 'environment' })
  useSettings.getState().patch({ videoInputId: 'front' })
  expect((await callMediaConstraints(true)).video).toMatchObject({ deviceId: { ideal: 'front' } })
  document.documentElement.dataset.platform = 'android'
  expect(await callMediaConstraints(true)).toMatchObject({ video: { facingMode: 'environment' } })
  expect((await callMediaConstraints(false)).audio).not.toHaveProperty('deviceId')
})
