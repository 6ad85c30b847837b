import { isCallSounding, previewSound, setRingVolumeLive, stopCallSound } from '@/core/notify/sounds'
import { CALL_SOUNDS, MESSAGE_SOUNDS } from '@/core/notify/soundTables'
import { useSettings } from '@/core/settings/settingsStore'
import { Chip } from '@/look/controls/Chip'
import { setAndroidCallSound } from '@/settings/android/keepAlive'
import { VolumeSlider } from '@/settings/dialog/VolumeSlider'

/** How messages and calls sound, and how loud. */
export function SoundPicker() {
  const settings = useSettings()
  const { patch, messageSoundId, callSoundId } = settings
  const chooseCall = ({ id, file }: (typeof CALL_SOUNDS)[number]) => {
    if (id === callSoundId && isCallSounding()) return stopCallSound()
    patch({ callSoundId: id, soundsPicked: true })
    previewSound(id, 'call')
    void setAndroidCallSound(file)
  }
  return (
    <>
      <p className="settings-note">Громкость:</p>
      <VolumeSlider
        title="Сообщения"
        desc="Сигнал нового сообщения"
        value={settings.msgVolume}
        onChange={(msgVolume) => {
          patch({ msgVolume })
          setRingVolumeLive()
        }}
        onRelease={() => previewSound(messageSoundId, 'msg')}
      />
      <VolumeSlider
        title="Рингтон"
        desc="Мелодия входящего звонка"
        value={settings.ringVolume}
        onChange={(ringVolume) => {
          patch({ ringVolume })
          setRingVolumeLive()
        }}
        onRelease={() => previewSound(callSoundId, 'call')}
      />
      <VolumeSlider
        title="Собеседник"
        desc="Голос в аудио/видеозвонке"
        value={settings.callVolume}
        onChange={(callVolume) => patch({ callVolume })}
      />
      <VolumeSlider
        title="Вход и выход из каюты"
        desc="Космические сигналы об участниках. Отдельно от сообщений и голосов; 0% – без звука"
        value={settings.cabinPresenceVolume}
        onChange={(cabinPresenceVolume) => patch({ cabinPresenceVolume })}
      />
      <p className="settings-note">Сообщение – космические варианты:</p>
      <div className="ui-buttons">
        {MESSAGE_SOUNDS.map(({ id, label }) => (
          <Chip
            key={id}
            title="Нажми – выбрать и прослушать"
            selected={id === messageSoundId}
            onClick={() => {
              patch({ messageSoundId: id, soundsPicked: true })
              previewSound(id, 'msg')
            }}
          >
            🛰 {label}
          </Chip>
        ))}
      </div>
      <p className="settings-note">Звонок:</p>
      <div className="ui-buttons">
        {CALL_SOUNDS.map((sound) => (
          <Chip
            key={sound.id}
            title="Нажми – выбрать и прослушать (ещё раз – стоп)"
            selected={sound.id === callSoundId}
            onClick={() => chooseCall(sound)}
          >
            📡 {sound.label}
          </Chip>
        ))}
      </div>
    </>
  )
}
