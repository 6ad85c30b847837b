import { platformBridge } from '@/core/platform/bridgeTypes'
import { detectPlatform } from '@/core/platform/detect'
import { useSettings } from '@/core/settings/settingsStore'
import { Card } from '@/look/controls/Card'
import { Select } from '@/look/controls/Field'
import { SettingRow } from '@/look/controls/SettingRow'
import { Switch } from '@/look/controls/Switch'
import { DeviceReadiness } from '@/settings/readiness/DeviceReadiness'
import { BotTokenField } from '@/settings/sections/BotTokenField'
import { DiagnosticsSection } from '@/settings/sections/DiagnosticsSection'
import { PushRows } from '@/settings/sections/PushRows'

function WindowBehaviour() {
  const { patch, openAtLogin, startMinimized, disableHardwareAcceleration, closeToTray } = useSettings()
  return (
    <Card title="Поведение окна приложения">
      <Switch
        label="Запускать с Windows"
        hint="Автозагрузка Tremzor при входе в систему"
        checked={openAtLogin}
        onChange={(on) => patch({ openAtLogin: on })}
      />
      <SettingRow title="Показывать при запуске" hint="Показывать окно Tremzor">
        <div className="settings-select">
          <Select
            hideLabel
            label="Показывать при запуске"
            value={startMinimized ? 'minimized' : 'always'}
            onChange={(event) => patch({ startMinimized: event.target.value === 'minimized' })}
          >
            <option value="always">Всегда</option>
            <option value="minimized">Свёрнуто</option>
          </Select>
        </div>
      </SettingRow>
      <Switch
        label="Отключить аппаратное ускорение"
        hint="Если видео с камеры показывается сплошным зелёным – включите. Так бывает с виртуальными камерами вроде DroidCam или OBS. Применится после перезапуска приложения"
        checked={disableHardwareAcceleration}
        onChange={(on) => patch({ disableHardwareAcceleration: on })}
      />
      <Switch
        label="Закрытие окна сворачивает в трей"
        hint="Крестик прячет окно, приложение продолжает работать и принимать сообщения. Полный выход – правый клик по значку в трее"
        checked={closeToTray}
        onChange={(on) => {
          patch({ closeToTray: on })
          void platformBridge()
            ?.setCloseToTray?.(on)
            .catch(() => {}) // it reads the setting at its next start
        }}
      />
    </Card>
  )
}

/** The first section on a computer. */
export const GeneralSection = () => (
  <>
    <DeviceReadiness />
    <DiagnosticsSection />
    {detectPlatform() === 'desktop' && <WindowBehaviour />}
    {detectPlatform() === 'web' && (
      <Card title="Уведомления в браузере">
        <PushRows />
      </Card>
    )}
    <BotTokenField />
  </>
)
