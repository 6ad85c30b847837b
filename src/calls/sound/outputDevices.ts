import { type RouteWord } from '@/calls/sound/routeChoice'
import { sound } from '@/calls/sound/routeState'
import { log } from '@/core/log/logger'
import { detectPlatform } from '@/core/platform/detect'

export interface CallOutputDevice {
  deviceId: string
  label: string
}

const SYSTEM = 'Системное устройство'

/** What the settings offer. A phone leads the sound itself and offers none. */
export async function getCallOutputDevices(): Promise<CallOutputDevice[]> {
  if (detectPlatform() === 'android') return []
  const devices = navigator.mediaDevices as MediaDevices | undefined
  if (!devices?.enumerateDevices) throw new Error('Список устройств вывода недоступен')
  const found = new Map([['default', SYSTEM]])
  for (const { kind, deviceId, label } of await devices.enumerateDevices())
    if (kind === 'audiooutput' && deviceId)
      found.set(deviceId, label || (deviceId === 'default' ? SYSTEM : `Устройство вывода ${found.size}`))
  return [...found].map(([deviceId, label]) => ({ deviceId, label }))
}

const BLUETOOTH = /bluetooth|airpods|headset|buds|наушн|гарнитур|hands-?free/i
const WIRED = /wired|usb|headphone|наушник|провод/i

/** Outside a phone a headset is known by its name alone. */
export function findHeadsets(outputs: readonly Pick<MediaDeviceInfo, 'deviceId' | 'label'>[]) {
  const bt = outputs.find(({ label }) => BLUETOOTH.test(label))
  const wired = outputs.find((output) => output !== bt && !BLUETOOTH.test(output.label) && WIRED.test(output.label))
  return { bt, wired }
}

export async function refreshHeadsets(): Promise<void> {
  try {
    const devices = await navigator.mediaDevices.enumerateDevices()
    const outputs = devices.filter(
      ({ kind, deviceId }) => kind === 'audiooutput' && deviceId !== 'default' && deviceId !== 'communications',
    )
    const { bt, wired } = findHeadsets(outputs)
    sound.headsetOutputs = { bt: bt?.deviceId ?? null, wired: wired?.deviceId ?? null }
    const found: (RouteWord | false)[] = [bt !== undefined && 'bt', wired !== undefined && 'wired', 'speaker']
    sound.available = found.filter((word) => word !== false)
    log.info('call', 'audio outputs', { count: outputs.length, bt: bt?.label ?? '', wired: wired?.label ?? '' })
  } catch (error) {
    log.warn('call', 'enumerate audiooutput failed', error)
    sound.available = ['speaker']
    sound.headsetOutputs = { bt: null, wired: null }
  }
}
