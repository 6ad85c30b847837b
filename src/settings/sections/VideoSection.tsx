import { useSettings } from '@/core/settings/settingsStore'
import { Card } from '@/look/controls/Card'
import { SettingRow } from '@/look/controls/SettingRow'
import { MediaDeviceSelect } from '@/settings/dialog/MediaDeviceSelect'

export function VideoSection() {
  const camera = useSettings((settings) => settings.videoInputId)
  return (
    <Card title="Видео">
      <SettingRow title="Камера" hint="Для видеозвонков и «Кака»">
        <MediaDeviceSelect
          label="Камера"
          kind="videoinput"
          value={camera}
          onChange={(videoInputId) => useSettings.getState().patch({ videoInputId })}
        />
      </SettingRow>
    </Card>
  )
}
