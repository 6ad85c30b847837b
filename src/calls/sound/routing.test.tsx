import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import {
  chooseCallRoute,
  getCallOutputDeviceState,
  getCallRoute,
  nextRouteOnTap,
  registerCallSink,
  type RouteWord,
  selectCallOutputDevice,
  setCallRoute,
  startCallAudio,
  stopCallAudio,
} from '@/calls/sound/callRoute'
import { findHeadsets } from '@/calls/sound/outputDevices'
import { useSettings } from '@/core/settings/settingsStore'

test.each<[RouteWord[], RouteWord | null, 'bt' | 'wired' | null, 'earpiece' | 'speaker', RouteWord]>([
  [['bt', 'earpiece', 'speaker'], 'speaker', null, 'earpiece', 'speaker'],
  [['bt', 'wired', 'speaker'], null, 'wired', 'earpiece', 'wired'],
  [['wired', 'speaker'], 'bt', 'bt', 'earpiece', 'wired'],
  [['earpiece', 'speaker'], null, null, 'speaker', 'speaker'],
  [['earpiece', 'speaker'], null, null, 'earpiece', 'earpiece'],
  [[], null, null, 'earpiece', 'speaker'],
])('of %j, wanted %j, last %j, else %j → %j', (available, wanted, recent, fallback, route) => {
  expect(chooseCallRoute(available, wanted, recent, fallback)).toBe(route)
})

test('the route button goes to the loudspeaker and back to the headset', () => {
  expect(nextRouteOnTap('bt', ['bt', 'speaker'], null)).toEqual({ route: 'speaker', user: 'speaker' })
  expect(nextRouteOnTap('speaker', ['bt', 'speaker'], null)).toEqual({ route: 'bt', user: null })
})

test('headsets are known by their names', () => {
  const [dock, usb, buds] = ['Монитор', 'USB Audio', 'Galaxy Buds'].map((label) => ({ deviceId: label, label }))
  expect(findHeadsets([dock!, usb!, buds!])).toEqual({ bt: buds, wired: usb })
})

let outputs: string[] = []
const devices = vi.hoisted(() => {
  const found = Object.assign(new EventTarget(), { enumerateDevices: () => Promise.resolve<unknown[]>([]) })
  Object.defineProperty(navigator, 'mediaDevices', { value: found, configurable: true })
  return found
})
const sink = { sinkId: 'untouched', setSinkId: vi.fn() }
const element = sink as unknown as HTMLMediaElement

beforeEach(async () => {
  outputs = ['desk', 'buds']
  devices.enumerateDevices = () =>
    Promise.resolve(outputs.map((id) => ({ kind: 'audiooutput', deviceId: id, label: id })))
  vi.stubGlobal('tremzorchat', { platform: 'win32' })
  HTMLMediaElement.prototype.setSinkId = () => Promise.resolve()
  sink.setSinkId.mockImplementation((id: string) => {
    sink.sinkId = id
    return Promise.resolve()
  })
  await startCallAudio(false)
})
afterEach(async () => {
  await stopCallAudio()
  useSettings.getState().resetMediaToSystemDefault()
  vi.unstubAllGlobals()
  vi.restoreAllMocks()
})

test('a route chosen in the call goes before the device of the settings, until another is chosen there', async () => {
  const leave = registerCallSink(element)
  await selectCallOutputDevice('desk')
  expect(sink.sinkId).toBe('desk')
  await setCallRoute('bt')
  await vi.waitFor(() => expect(sink.sinkId).toBe('buds'))
  await setCallRoute('speaker')
  await vi.waitFor(() => expect(sink.sinkId).toBe(''))
  expect(useSettings.getState().audioOutputId).toBe('desk')

  useSettings.getState().patch({ audioOutputId: 'buds', audioOutputExplicit: true })
  await vi.waitFor(() => expect(sink.sinkId).toBe('buds'))
  expect(getCallRoute()).toBe('bt')
  leave()
})

test('aloud means a loudspeaker, also while the system itself plays in the headphones', async () => {
  const labels = {
    default: 'По умолчанию – Наушники (Realtek)',
    ears: 'Наушники (Realtek)',
    desk: 'Динамики (Realtek)',
  }
  const found = Object.entries(labels).map(([deviceId, label]) => ({ kind: 'audiooutput', deviceId, label }))
  devices.enumerateDevices = () => Promise.resolve(found)
  const leave = registerCallSink(element)
  await setCallRoute('speaker')
  await vi.waitFor(() => expect(sink.sinkId).toBe('desk'))
  await setCallRoute('wired')
  await vi.waitFor(() => expect(sink.sinkId).toBe('ears'))
  leave()
})

test('a browser’s own reason against an output is told in Russian', async () => {
  sink.setSinkId.mockRejectedValue(new DOMException('The operation was aborted', 'AbortError'))
  const leave = registerCallSink(element)
  await vi.waitFor(() => expect(getCallOutputDeviceState().status).toBe('failed'))
  expect(getCallOutputDeviceState().message).toBe('Не удалось переключить устройство вывода')
  leave()
})

test('a device that is pulled out leaves the sound to the system, and gets it again when it is back', async () => {
  const leave = registerCallSink(element)
  await selectCallOutputDevice('desk')
  outputs = ['buds']
  devices.dispatchEvent(new Event('devicechange'))
  await vi.waitFor(() => expect(getCallOutputDeviceState().status).toBe('unavailable'))
  expect(sink.sinkId).toBe('')
  outputs = ['desk', 'buds']
  devices.dispatchEvent(new Event('devicechange'))
  await vi.waitFor(() => expect(sink.sinkId).toBe('desk'))
  leave()
})
