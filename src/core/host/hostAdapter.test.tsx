import { afterEach, expect, test, vi } from 'vitest'
import { createPlatform, useModuleContext } from '@/core/host/hostAdapter'
import { createSettings } from '@/core/host/moduleSettings'
import { displayCaptureSupported, startDisplayCapture, stopStreamTracks } from '@/core/ports'

const platform = createPlatform()
const undo: (() => void)[] = []

afterEach(() => {
  for (const disconnect of undo.splice(0)) disconnect()
  vi.unstubAllGlobals()
  delete window.tremzorchat
  localStorage.clear()
})

test('only safe links and socket addresses pass', async () => {
  const open = vi.fn()
  vi.stubGlobal('open', open)
  expect(await platform.externalLinks.open('http://a.test')).toMatchObject({ ok: false, reason: 'not-allowed' })
  expect(await platform.externalLinks.open('https://a.test')).toMatchObject({ ok: true })
  expect(open.mock.calls).toEqual([['https://a.test', '_blank', 'noopener,noreferrer']])
  expect(await platform.realtime.allow('wss://a.test/ws')).toMatchObject({ ok: true })
  for (const url of ['https://a.test', 'wss://'])
    expect(await platform.realtime.allow(url)).toEqual({
      ok: false,
      reason: 'not-allowed',
      message: `${url}: нужен адрес ws:// или wss://`,
    })
})

test('a refused microphone says so', async () => {
  const getUserMedia = vi.fn().mockRejectedValue(new DOMException('denied by the user', 'NotAllowedError'))
  vi.stubGlobal('navigator', { mediaDevices: { getUserMedia } })
  expect(await platform.media.microphone({ echoCancellation: false, deviceId: 'x' })).toEqual({
    ok: false,
    reason: 'permission-denied',
    message: 'denied by the user',
  })
  const audio = { echoCancellation: false, noiseSuppression: true, autoGainControl: true, deviceId: { exact: 'x' } }
  expect(getUserMedia).toHaveBeenCalledWith({ audio, video: false })
})

test.each([
  [{ height: 720, frameRate: 0 }, 1, { width: 1280, height: 720 }],
  [{ height: 1080, frameRate: Number('fast') }, 30, { width: 1920, height: 1080 }],
  [{ frameRate: 90.2 }, 60, {}],
])('a screen with %j', async (options, frameRate, size) => {
  const video = { contentHint: '', applyConstraints: vi.fn().mockRejectedValue(new Error('too much')) }
  const sound = { stop: vi.fn() }
  const stream = { getAudioTracks: () => [sound], getVideoTracks: () => [video], removeTrack: vi.fn() }
  const start = vi.fn().mockResolvedValue(stream)
  const stop = vi.fn()
  undo.push(
    displayCaptureSupported.connect(() => true),
    startDisplayCapture.connect(start),
    stopStreamTracks.connect(stop),
  )
  const capture = await platform.media.screen({ ...options, contentHint: 'detail' })
  expect(start).toHaveBeenCalledWith({ ...options, contentHint: 'detail', audio: false, frameRate })
  const sizes = Object.entries({ frameRate, ...size }).map(([key, value]) => [key, { ideal: value, max: value }])
  expect(video.applyConstraints).toHaveBeenCalledWith(Object.fromEntries(sizes))
  expect(video.contentHint).toBe('detail')
  expect(stream.removeTrack).toHaveBeenCalledWith(sound)
  if (capture.ok) capture.value.stop()
  expect(stop).toHaveBeenCalledWith(stream)
})

test('screens to choose from need an id and a name', async () => {
  expect(await platform.media.displaySources()).toMatchObject({ ok: false, reason: 'unsupported' })
  const lists: unknown[] = [[{ id: '1', name: 'Экран' }, { id: '2' }, null], 'none']
  window.tremzorchat = { platform: 'win32', listDisplaySources: () => Promise.resolve(lists.shift() as []) }
  expect(await platform.media.displaySources()).toEqual({ ok: true, value: [{ id: '1', name: 'Экран' }] })
  expect(await platform.media.displaySources()).toMatchObject({ ok: false, reason: 'failed' })
})

test('modules keep settings, and navigate by the first part of a path', async () => {
  const settings = createSettings()
  const heard = vi.fn()
  settings.subscribe(heard)
  await settings.set('openMic', true)
  expect([settings.get('openMic'), settings.get('other')]).toEqual([true, undefined])
  expect(localStorage.getItem('tremzor.channels.setting.openMic')).toBe('true')
  expect(heard).toHaveBeenCalledWith('openMic', true)

  const opened: unknown[] = []
  const listen = (event: Event) => opened.push((event as CustomEvent).detail)
  window.addEventListener('tremzor-open-screen', listen)
  for (const path of ['//domvara/map', 'link']) useModuleContext().navigate(path)
  window.removeEventListener('tremzor-open-screen', listen)
  expect(opened).toEqual(['chats', 'link'])
})
