import { useEffect } from 'react'
import { playBootSound } from '@/core/notify/bootSound'
import { unlockAudio } from '@/core/notify/soundContext'
import { playMessageSound, stopCallSound } from '@/core/notify/sounds'
import { isMobileShell } from '@/core/platform/detect'
import { SYSTEM_SOUND_VOLUME_MAX } from '@/core/settings/normalize'
import { isNativeAndroid } from '@/core/platform/nativeRuntime'
import { useSettings } from '@/core/settings/settingsStore'
import { Button } from '@/look/controls/Button'
import { Card } from '@/look/controls/Card'
import { SettingRow } from '@/look/controls/SettingRow'
import { nativeIncomingMessage } from '@/settings/android/keepAlive'
import { SettingSwitch } from '@/settings/dialog/SettingSwitch'
import { VolumeSlider } from '@/settings/dialog/VolumeSlider'
import { SoundPicker } from '@/settings/sections/SoundPicker'
import { showDesktopNotification } from '@/xmpp/notify/desktopNotification'

const onOff = (on: boolean) => <b>{on ? 'вкл' : 'выкл'}</b>

/** Those of chats begin at 100,000. */
const TEST_ID = 99_999

async function test(showNotifications: boolean): Promise<void> {
  await unlockAudio()
  playMessageSound({ force: true })
  const body = showNotifications
    ? 'Уведомления включены – так приходят новые сообщения'
    : 'Тест (принудительно). Сейчас тосты выключены – обычные сообщения не будут всплывать.'
  const title = 'Tremzor – тест'
  if (!isNativeAndroid()) await showDesktopNotification({ title, body, force: true })
  else await nativeIncomingMessage({ id: TEST_ID, title, body, peer: '', ring: false })
}

export function NotificationsSection() {
  const { patch, systemSoundVolume, showNotifications, soundOnMessage } = useSettings()
  useEffect(() => stopCallSound, []) // a preview must not ring on after the page is gone
  return (
    <>
      <Card title="Уведомления">
        <SettingSwitch
          setting="systemSoundsEnabled"
          label="Системные звуки"
          hint="Гудки, соединение и завершение звонка, вход и выход из каюты"
        />
        <VolumeSlider
          title="Громкость системных звуков"
          desc="100% – исходный уровень"
          value={systemSoundVolume}
          max={SYSTEM_SOUND_VOLUME_MAX}
          onChange={(volume) => patch({ systemSoundVolume: volume })}
        />
        <SettingSwitch
          setting="showNotifications"
          label="Показывать уведомления"
          hint={
            isMobileShell()
              ? 'Локальные уведомления о новых сообщениях.'
              : 'Тосты Windows + мигание на панели. Выкл = тишина (счётчик непрочитанных остаётся).'
          }
        />
        <SettingSwitch
          setting="soundOnMessage"
          label="Звук при сообщении"
          hint="Звук нового сообщения. Входящий звонок звонит всегда"
        />
        <SettingSwitch
          setting="soundOnStart"
          label="Голос на запуске"
          hint="Приветствие при старте приложения. Если оболочка не даёт звук без касания – прозвучит на первом касании"
          onSwitch={(on) => on && playBootSound({ force: true })}
        />
      </Card>
      <Card>
        <SoundPicker />
      </Card>
      <p className="settings-note">
        OMEMO и отпечатки – в разделе <b>Шифрование</b>.
      </p>
      <Card>
        <SettingRow title="Проверить" hint="Тест с учётом текущих переключателей">
          <Button small onClick={() => void test(showNotifications)}>
            Тест
          </Button>
        </SettingRow>
        <p className="settings-note">
          Сейчас: тосты {onOff(showNotifications)}, звук {onOff(soundOnMessage)}
        </p>
      </Card>
    </>
  )
}
