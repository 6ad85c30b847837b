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

const BLUETOOTH = /bluetooth|airpods|headset|buds|гарнитур|hands-?free/i
const WIRED = /wired|usb|headphone|наушник|провод/i
type Output = Pick<MediaDeviceInfo, 'deviceId' | 'label'>

/** Outside a phone a headset is known by its name alone. */
export function findHeadsets(outputs: readonly Output[]) {
  const bt = outputs.find(({ label }) => BLUETOOTH.test(label))
  const wired = outputs.find((output) => output !== bt && !BLUETOOTH.test(output.label) && WIRED.test(output.label))
  return { bt, wired }
}

/** Where "aloud" leads while the system itself plays in a headset: its own output is named after that. */
function findLoudspeaker(outputs: readonly Output[], ofSystem = ''): string | null {
  const isWorn = ({ label }: Output) => BLUETOOTH.test(label) || WIRED.test(label)
  if (!outputs.some((output) => isWorn(output) && ofSystem.endsWith(output.label))) return null
  return outputs.find((output) => !isWorn(output))?.deviceId ?? null
}

export async function refreshHeadsets(): Promise<void> {
  try {
    const devices = await navigator.mediaDevices.enumerateDevices()
    const all = devices.filter(({ kind }) => kind === 'audiooutput')
    const outputs = all.filter(({ deviceId }) => deviceId !== 'default' && deviceId !== 'communications')
    const { bt, wired } = findHeadsets(outputs)
    sound.headsetOutputs = { bt: bt?.deviceId ?? null, wired: wired?.deviceId ?? null }
    sound.loudspeaker = findLoudspeaker(outputs, all.find(({ deviceId }) => deviceId === 'default')?.label)
    const found: (RouteWord | false)[] = [bt !== undefined && 'bt', wired !== undefined && 'wired', 'speaker']
    sound.available = found.filter((word) => word !== false)
    log.info('call', 'audio outputs', { count: outputs.length, bt: bt?.label ?? '', wired: wired?.label ?? '' })
  } catch (error) {
    log.warn('call', 'enumerate audiooutput failed', error)
    sound.available = ['speaker']
    sound.headsetOutputs = { bt: null, wired: null }
    sound.loudspeaker = null
  }
}
