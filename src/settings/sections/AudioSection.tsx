import { VoiceThreshold } from '@/cabinui/audio/VoiceThreshold'
import { useSettings } from '@/core/settings/settingsStore'
import { Button } from '@/look/controls/Button'
import { Card } from '@/look/controls/Card'
import { Select } from '@/look/controls/Field'
import { SettingRow } from '@/look/controls/SettingRow'
import { MediaDeviceSelect } from '@/settings/dialog/MediaDeviceSelect'

export function AudioSection() {
  const { patch, audioInputId, audioOutputId, noiseSuppression, resetMediaToSystemDefault } = useSettings()
  return (
    <>
      <Card title="Звук">
        <SettingRow title="Микрофон" hint="Устройство записи. «По умолчанию» = выбор системы">
          <MediaDeviceSelect
            label="Микрофон"
            kind="audioinput"
            value={audioInputId}
            onChange={(id) => patch({ audioInputId: id })}
          />
        </SettingRow>
        <SettingRow title="Динамики / наушники" hint="Устройство воспроизведения звонков">
          <MediaDeviceSelect
            label="Динамики / наушники"
            kind="audiooutput"
            value={audioOutputId}
            onChange={(id) => patch({ audioOutputId: id, audioOutputExplicit: true })}
          />
        </SettingRow>
      </Card>
      <Card title="Порог голоса в каютах">
        <VoiceThreshold />
      </Card>
      <Card>
        <SettingRow
          title="Шумоподавление"
          hint="Микрофон в звонках, каютах и голосовых. В каюте меняется сразу, в звонке – со следующего. Усиление и эхоподавление каюты – в меню «Вывод»"
        >
          <div className="settings-select">
            <Select
              hideLabel
              label="Шумоподавление"
              value={noiseSuppression === 'off' ? 'off' : 'normal'}
              onChange={(event) => patch({ noiseSuppression: event.target.value === 'off' ? 'off' : 'normal' })}
            >
              <option value="off">Выкл.</option>
              <option value="normal">Обычное</option>
            </Select>
          </div>
        </SettingRow>
        <SettingRow title="Сбросить на системные" hint="Снова default">
          <Button small onClick={resetMediaToSystemDefault}>
            Сбросить
          </Button>
        </SettingRow>
      </Card>
    </>
  )
}
