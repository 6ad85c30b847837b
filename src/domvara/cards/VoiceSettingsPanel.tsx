import { useEffect } from 'react'
import { useView } from '@/domvara/screen/screenView'
import { useShuttle, useShuttleMedia } from '@/domvara/screen/useShuttle'
import type { VoiceSettings } from '@/domvara/state/records'
import { refreshMediaDevices } from '@/domvara/voice/mediaDevices'
import { applyVoiceSettings } from '@/domvara/voice/voiceSettings'
import { Select } from '@/look/controls/Field'
import { Switch } from '@/look/controls/Switch'

const DEVICES = [
  ['inputId', 'audioinput', 'Микрофон'],
  ['outputId', 'audiooutput', 'Динамики или наушники'],
  ['cameraId', 'videoinput', 'Камера'],
] as const

const PROCESSING = [
  ['noiseSuppression', 'Шумоподавление'],
  ['echoCancellation', 'Эхоподавление'],
  ['autoGainControl', 'Автогромкость микрофона'],
  ['joinSounds', 'Звуки входа, выхода и рации'],
  ['duckMusic', 'Музыка тише, когда говорят'],
] as const

export function VoiceSettingsPanel() {
  const { report } = useView()
  const voice = useShuttle((state) => state.voice)
  const devices = useShuttleMedia((media) => media.devices)
  useEffect(() => void refreshMediaDevices(), [])
  const apply = (change: Partial<VoiceSettings>) => report(applyVoiceSettings(change))
  return (
    <div className="household-section">
      {DEVICES.map(
        ([field, kind, label]) =>
          (kind !== 'audiooutput' || devices[kind].length > 0) && (
            <Select
              key={field}
              label={label}
              value={voice[field]}
              onChange={(event) => apply({ [field]: event.target.value })}
            >
              <option value="">По умолчанию</option>
              {devices[kind].map((device) => (
                <option key={device.id} value={device.id}>
                  {device.label}
                </option>
              ))}
            </Select>
          ),
      )}
      {PROCESSING.map(([field, label]) => (
        <Switch key={field} label={label} checked={voice[field]} onChange={(on) => apply({ [field]: on })} />
      ))}
      {devices.audioinput.length === 0 && (
        <p className="ui-hint">Названия устройств появятся после первого включения микрофона или камеры.</p>
      )}
    </div>
  )
}
