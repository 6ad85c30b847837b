import { useEffect, useState } from 'react'
import { enumerateMediaDevices } from '@/calls/devices/mediaDevices'
import { log } from '@/core/log/logger'
import { Select } from '@/look/controls/Field'

const SYSTEM = 'default'

function useMediaDevices(): MediaDeviceInfo[] {
  const [devices, setDevices] = useState<MediaDeviceInfo[]>([])
  useEffect(() => {
    const source = (navigator as Partial<Navigator>).mediaDevices
    if (!source) return undefined
    let wanted = true
    const read = () =>
      void enumerateMediaDevices().then(
        (found) => wanted && setDevices(found),
        (error: unknown) => log.warn('settings', 'devices are unknown', error),
      )
    read()
    source.addEventListener('devicechange', read)
    return () => {
      wanted = false
      source.removeEventListener('devicechange', read)
    }
  }, [])
  return devices
}

interface MediaDeviceSelectProps {
  label: string
  kind: MediaDeviceKind
  value: string
  onChange: (id: string) => void
}

export function MediaDeviceSelect({ label, kind, value, onChange }: MediaDeviceSelectProps) {
  const chosen = value || SYSTEM
  const options = useMediaDevices()
    .filter((device) => device.kind === kind && device.deviceId && device.deviceId !== SYSTEM)
    .map(({ deviceId, label: name }) => ({ id: deviceId, name: name || deviceId.slice(0, 12) }))
  // One that is unplugged stays chosen, so it must stay in the list.
  const isAway = chosen !== SYSTEM && !options.some(({ id }) => id === chosen)
  return (
    <div className="settings-select">
      <Select hideLabel label={label} value={chosen} onChange={(event) => onChange(event.target.value)}>
        <option value={SYSTEM}>По умолчанию (системное)</option>
        {isAway && <option value={chosen}>{chosen.slice(0, 12)}</option>}
        {options.map(({ id, name }) => (
          <option key={id} value={id}>
            {name}
          </option>
        ))}
      </Select>
    </div>
  )
}
