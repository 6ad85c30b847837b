import { useEffect, useState } from 'react'
import { showToast } from '@/core/notify/toast'
import { isNativeAndroid } from '@/core/platform/nativeRuntime'
import { Button } from '@/look/controls/Button'
import { Card } from '@/look/controls/Card'
import { SettingRow } from '@/look/controls/SettingRow'
import {
  getBatteryOptimizationState,
  getCallDiagnostics,
  getScreenInsets,
  openAutostartSettings,
  openCallPermissionSettings,
  requestIgnoreBatteryOptimization,
  type ScreenInsets,
  setTelecomEnabled,
  type TelecomStatus,
  telecomStatus,
} from '@/settings/android/keepAlive'
import { DeviceReadiness } from '@/settings/readiness/DeviceReadiness'
import { BotTokenField } from '@/settings/sections/BotTokenField'
import { callReport } from '@/settings/sections/callReport'
import { DiagnosticsSection } from '@/settings/sections/DiagnosticsSection'
import { PushRows } from '@/settings/sections/PushRows'
import { TextReport } from '@/settings/sections/TextReport'
import { useTextCheck } from '@/settings/sections/useTextCheck'

const checkCalls = async () => callReport(await getCallDiagnostics())

function Calls() {
  const { text, run } = useTextCheck(checkCalls, 'нажмите «Проверить»')
  const [telecom, setTelecom] = useState<TelecomStatus>()
  useEffect(() => void telecomStatus().then(setTelecom), [])
  const switchTelecom = (on: boolean) =>
    void setTelecomEnabled(on).then(setTelecom, () => showToast('Не вышло переключить'))
  return (
    <Card title="Звонки">
      <SettingRow
        title="Почему не приходит звонок"
        hint="Проверка запретов, из-за которых звонок приходит обычным уведомлением или не приходит вовсе"
      >
        <Button small onClick={run}>
          Проверить
        </Button>
      </SettingRow>
      <TextReport text={text} />
      {telecom?.supported && (
        <SettingRow
          title="Звонок как системный"
          hint="Телефон будет вести звонок как настоящий: глушить музыку, звонить сквозь глубокий сон, показывать на замке и в гарнитуре"
        >
          <Button small kind={telecom.enabled ? 'filled' : 'quiet'} onClick={() => switchTelecom(!telecom.enabled)}>
            {telecom.enabled ? 'Включено' : 'Включить'}
          </Button>
        </SettingRow>
      )}
      <SettingRow
        title="Разрешить окно звонка"
        hint="Системный экран, где выдаётся право показывать звонок поверх замка"
      >
        <Button small onClick={() => void openCallPermissionSettings()}>
          Открыть
        </Button>
      </SettingRow>
    </Card>
  )
}

const READ_AGAIN_MS = 1500

function batteryText(ignored: boolean | null): string {
  if (ignored === null) return 'Состояние неизвестно'
  return ignored
    ? 'Отключена для Tremzor – это правильно'
    : 'Включена: Android будет рвать соединение при погашенном экране, и сообщения перестанут приходить'
}

function Background() {
  const [ignored, setIgnored] = useState<boolean | null>(null)
  useEffect(() => void getBatteryOptimizationState().then(setIgnored), [])
  const exempt = async () => {
    await requestIgnoreBatteryOptimization()
    setTimeout(() => void getBatteryOptimizationState().then(setIgnored), READ_AGAIN_MS)
  }
  return (
    <Card title="Работа в фоне">
      {isNativeAndroid() && (
        <SettingRow title="Экономия батареи" hint={batteryText(ignored)}>
          <Button small disabled={ignored === true} onClick={() => void exempt()}>
            {ignored ? 'Уже отключена' : 'Отключить'}
          </Button>
        </SettingRow>
      )}
      <SettingRow
        title="Если приложение убрать из недавних"
        hint="Смахнули карточку – пуш покажет сообщение и звонок и поднимет приложение. На Realme, Xiaomi и Huawei смахивание часто выключает приложение совсем: без автозапуска пуш не придёт, пока его не откроют. Свернуть кнопкой «Назад» или «Домой» – связь продолжит работать"
      >
        {isNativeAndroid() ? (
          <Button small onClick={() => void openAutostartSettings()}>
            Автозапуск
          </Button>
        ) : (
          <span className="settings-note">как есть</span>
        )}
      </SettingRow>
      <PushRows />
    </Card>
  )
}

function windowSizes(): string {
  const { innerWidth, innerHeight, visualViewport } = window
  const seen = visualViewport && `, видно ${Math.round(visualViewport.width)}x${Math.round(visualViewport.height)}`
  const style = getComputedStyle(document.documentElement)
  const variable = (name: string) => style.getPropertyValue(name).trim() || '0px'
  const root = document.getElementById('root')
  const padding = root ? getComputedStyle(root).paddingBottom : '0px'
  return `окно ${innerWidth}x${innerHeight}${seen ?? ''}, клавиатура закрывает ${variable('--kb-height')}, снизу панель ${variable('--sys-bottom')}, отступ низа ${padding}`
}

function Screen() {
  const [insets, setInsets] = useState<ScreenInsets | null>(null)
  const [sizes, setSizes] = useState('нажмите «Обновить»')
  useEffect(() => void getScreenInsets().then(setInsets), [])
  return (
    <Card title="Экран">
      {isNativeAndroid() && (
        <SettingRow
          title="Отступы под системные панели"
          hint={
            insets
              ? `сверху ${insets.top}, снизу ${insets.bottom}, слева ${insets.left}, справа ${insets.right} (dp). Их считает Android под ваш экран – вырез, углы, жестовую полосу`
              : 'Считаются системой при запуске'
          }
        >
          <span className="settings-note">{insets ? 'ок' : '-'}</span>
        </SettingRow>
      )}
      <SettingRow title="Размеры окна" hint={sizes}>
        <Button small onClick={() => setSizes(windowSizes())}>
          Обновить
        </Button>
      </SettingRow>
    </Card>
  )
}

/** The first section on a phone: what keeps it from ringing. */
export const DeviceSection = () => (
  <>
    <DeviceReadiness />
    {isNativeAndroid() && <Calls />}
    <Background />
    <DiagnosticsSection />
    <Screen />
    <BotTokenField />
  </>
)
