import { platformBridge } from '@/core/platform/bridgeTypes'
import { detectPlatform } from '@/core/platform/detect'
import { useSettings } from '@/core/settings/settingsStore'
import { Card } from '@/look/controls/Card'
import { Select } from '@/look/controls/Field'
import { SettingRow } from '@/look/controls/SettingRow'
import { SettingSwitch } from '@/settings/dialog/SettingSwitch'
import { DeviceReadiness } from '@/settings/readiness/DeviceReadiness'
import { BotTokenField } from '@/settings/sections/BotTokenField'
import { DiagnosticsSection } from '@/settings/sections/DiagnosticsSection'
import { PushRows } from '@/settings/sections/PushRows'

function WindowBehaviour() {
  const startMinimized = useSettings((settings) => settings.startMinimized)
  return (
    <Card title="Поведение окна приложения">
      <SettingSwitch
        setting="openAtLogin"
        label="Запускать с Windows"
        hint="Автозагрузка Tremzor при входе в систему"
      />
      <SettingRow title="Показывать при запуске" hint="Показывать окно Tremzor">
        <div className="settings-select">
          <Select
            hideLabel
            label="Показывать при запуске"
            value={startMinimized ? 'minimized' : 'always'}
            onChange={({ target }) => useSettings.getState().patch({ startMinimized: target.value === 'minimized' })}
          >
            <option value="always">Всегда</option>
            <option value="minimized">Свёрнуто</option>
          </Select>
        </div>
      </SettingRow>
      <SettingSwitch
        setting="disableHardwareAcceleration"
        label="Отключить аппаратное ускорение"
        hint="Если видео с камеры показывается сплошным зелёным – включите. Так бывает с виртуальными камерами вроде DroidCam или OBS. Применится после перезапуска приложения"
      />
      <SettingSwitch
        setting="closeToTray"
        label="Закрытие окна сворачивает в трей"
        hint="Крестик прячет окно, приложение продолжает работать и принимать сообщения. Полный выход – правый клик по значку в трее"
        onSwitch={(on) => {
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
