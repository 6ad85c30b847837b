/*
 * Draws the audio settings of the cabins from two sources: stored wishes come from the settings
 * store and go back through `patch`, while the room and the microphone's real state are read from
 * the call manager. Until the manager is there, a waiting text stands in place of the controls.
 * The microphone section also needs a status, so it is absent while the manager gives none.
 */
import type { MicrophoneProcessingStatus } from '@/cabinmedia/microphone/microphoneStatus'
import type { RoomCallManager } from '@/cabinmedia/voice/roomCallManager'
import { CabinAudioInputChoice, CabinAudioOutputChoice } from '@/cabinui/audio/DeviceChoices'
import { useRoomCalls, useVoiceReading } from '@/cabinui/audio/useRoomCalls'
import { VoiceThreshold } from '@/cabinui/audio/VoiceThreshold'
import { useSession } from '@/core/session/sessionStore'
import { useSettings } from '@/core/settings/settingsStore'
import { Button } from '@/look/controls/Button'
import { Slider } from '@/look/controls/Slider'
import { Switch } from '@/look/controls/Switch'
import './audio.css'

/**
 * Kept outside the component, so the function is the same one at each render.
 */
const readStatus = (calls: RoomCallManager) => calls.cabinMicrophoneStatus()
const readRoom = (calls: RoomCallManager) => calls.currentRoom

/** Microphone, camera and sound of the cabins. `nativeOutput`: a phone leads the sound itself. */
export function CabinAudioControls({ nativeOutput }: { nativeOutput: boolean }) {
  const jid = useSession((session) => session.jid)
  const calls = useRoomCalls()
  const room = useVoiceReading(calls, readRoom)
  const microphone = useVoiceReading(calls, readStatus)
  // This return has to stay below the hooks, because React needs them called in the same order at
  // each render. That is why they run even while `calls` is undefined.
  if (!calls) return <p role="status">Открываем настройки…</p>
  // The key of the input choice joins account and room. When either changes, React mounts it anew,
  // which drops its notes and a running switch. Its device list remembers the account of its first
  // render, so without the key it would refuse choices after a change of account.
  return (
    <div className="cabin-audio">
      <CabinAudioInputChoice key={`${jid} ${room}`} native={nativeOutput} calls={calls} />
      {!nativeOutput && <CabinAudioOutputChoice />}
      <OthersVolume />
      {microphone && <OwnMicrophone status={microphone} />}
    </div>
  )
}

/**
 * `value` and `max` are percents. A caller that stores a factor converts in both directions, as
 * OwnMicrophone does.
 */
interface PercentProps {
  label: string
  value: number
  max: number
  disabled?: boolean
  onChange: (value: number) => void
}

/**
 * The caller's remaining props are spread first, so the fixed minimum of 0 and the step of 5 win
 * over them.
 */
function CabinAudioRange({ label, value, ...slider }: PercentProps) {
  return (
    <div className="cabin-audio-range">
      <p className="cabin-audio-value">
        {label} <output>{value}%</output>
      </p>
      <Slider {...slider} label={label} aria-valuetext={`${value}%`} min={0} step={5} value={value} />
    </div>
  )
}

function OthersVolume() {
  // Stored as a percent already, so it goes to the slider and back without conversion.
  const callVolume = useSettings((settings) => settings.callVolume)
  const patch = useSettings((settings) => settings.patch)
  return (
    <section className="cabin-audio-part" aria-label="Громкость в каюте">
      <h3>Что слышу я</h3>
      <CabinAudioRange
        label="Громкость собеседников"
        value={callVolume}
        max={100}
        onChange={(volume) => patch({ callVolume: volume })}
      />
      <p className="ui-hint">Не меняет личную громкость участников и режим «Без звука».</p>
    </section>
  )
}

/**
 * Null means that the device didn't report the value, which is not the same as off. Both known
 * answers end with a full stop and 'неизвестно' doesn't, so the sentence that ends with the noise
 * value adds one only for null.
 */
const reported = (value: boolean | null): string => (value === null ? 'неизвестно' : value ? 'вкл.' : 'выкл.')

function OwnMicrophone({ status }: { status: MicrophoneProcessingStatus }) {
  // A factor, where 1 is 100%: the slider at 150 stores 1.5. Rounding hides floating point
  // remainders on the way back, as 1.1 * 100 gives slightly more than 110. The slider is locked
  // only while a running microphone can't apply gain; with the microphone inactive it can still be
  // set in advance.
  const gain = useSettings((settings) => settings.cabinMicGain)
  const autoGain = useSettings((settings) => settings.cabinAutoGainControl)
  // Not a boolean: whatever differs from 'off' shows as on. Switching on writes 'normal', so
  // another value that counted as on doesn't come back after off and on.
  const noise = useSettings((settings) => settings.noiseSuppression)
  const echo = useSettings((settings) => settings.cabinEchoCancellation)
  // Each control passes just its own key.
  const patch = useSettings((settings) => settings.patch)
  return (
    <section className="cabin-audio-part" aria-label="Обработка микрофона каюты">
      <header>
        <h3>Мой микрофон</h3>
        <Button small kind="plain" title="Вернуть обычное усиление" onClick={() => patch({ cabinMicGain: 1 })}>
          100%
        </Button>
      </header>
      <VoiceThreshold />
      <CabinAudioRange
        label="Усиление микрофона"
        value={Math.round(gain * 100)}
        max={300}
        disabled={status.active && !status.gainSupported}
        onChange={(percent) => patch({ cabinMicGain: percent / 100 })}
      />
      <p className="ui-hint">Фиксированный уровень. Высокое усиление может искажать голос.</p>
      <Switch
        label="Автоусиление"
        hint="Само меняет уровень голоса и может его приглушать. По умолчанию выключено."
        checked={autoGain}
        onChange={(cabinAutoGainControl) => patch({ cabinAutoGainControl })}
      />
      <Switch
        label="Шумоподавление"
        hint="Убирает фоновый шум. Эта настройка общая для микрофона приложения."
        checked={noise !== 'off'}
        onChange={(on) => patch({ noiseSuppression: on ? 'normal' : 'off' })}
      />
      <Switch
        label="Эхоподавление"
        hint="Уменьшает возврат голосов из динамиков в микрофон."
        checked={echo}
        onChange={(cabinEchoCancellation) => patch({ cabinEchoCancellation })}
      />
      <p className={`ui-hint cabin-audio-${status.processing}`} role="status">
        {status.message}
      </p>
      {status.active && (
        <p className="ui-hint">
          Устройство сообщает: автоусиление {reported(status.autoGainControl)}, эхо {reported(status.echoCancellation)},
          шум {reported(status.noiseSuppression)}
          {status.noiseSuppression === null && '.'}
        </p>
      )}
      <p className="ui-hint">
        Настройки не включают микрофон, если он выключен. Усиление, автоусиление и эхо сохраняются для кают.
      </p>
    </section>
  )
}
