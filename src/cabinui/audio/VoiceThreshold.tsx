/*
 * Shows the user's loudness on a meter next to the threshold that a voice must reach. The level is
 * polled from the call manager into state, while the threshold and its automatic mode are settings
 * written through `patch`. When there is no level, or in push-to-talk mode, a note below explains
 * it.
 */
import { type CSSProperties, useEffect, useState } from 'react'
import type { VoiceGateLevel } from '@/cabinmedia/microphone/gateRule'
import type { RoomCallManager } from '@/cabinmedia/voice/roomCallManager'
import { useRoomCalls, useVoiceReading } from '@/cabinui/audio/useRoomCalls'
import { useSettings } from '@/core/settings/settingsStore'
import { Slider } from '@/look/controls/Slider'
import { Switch } from '@/look/controls/Switch'
import './audio.css'

/**
 * About 15 looks a second.
 */
const LOOK_MS = 65
/**
 * Both ends serve the meter and the slider, so a threshold and a level of equal dB stand at the
 * same place.
 */
const QUIETEST_DB = -80
const LOUDEST_DB = -10

/**
 * Maps dB to the meter's width: -80 gives 0, -45 gives 50 and -10 gives 100. Values outside are
 * cut, so -90 is 0 too.
 */
const meterPercent = (db: number): number =>
  Math.min(100, Math.max(0, ((db - QUIETEST_DB) * 100) / (LOUDEST_DB - QUIETEST_DB)))

/** How loud the user is, for as long as somebody looks at it. */
function useVoiceLevel(calls: RoomCallManager | undefined): VoiceGateLevel | null {
  const [level, setLevel] = useState<VoiceGateLevel | null>(null)
  useEffect(() => {
    if (!calls) return undefined
    const look = () => {
      // In a hidden tab the last level stays and nothing is drawn again.
      if (document.visibilityState === 'visible') setLevel(calls.cabinVoiceLevel())
    }
    look()
    // A change that the manager tells of shows at once instead of at the next tick.
    const stop = calls.on(look)
    const timer = setInterval(look, LOOK_MS)
    // Without this the timer would go on polling after the meter is gone, and a new manager would
    // add a second one.
    return () => {
      stop()
      clearInterval(timer)
    }
  }, [calls])
  return level
}

const readStatus = (calls: RoomCallManager) => calls.cabinMicrophoneStatus()

/** From which loudness on a voice passes into the cabins. The settings show it too. */
export function VoiceThreshold() {
  const auto = useSettings((settings) => settings.cabinVoiceThresholdAuto)
  // The manual value. It stays stored in automatic mode, where the slider is hidden and the meter
  // marks `level.threshold` instead.
  const threshold = useSettings((settings) => settings.cabinVoiceThresholdDb)
  const ptt = useSettings((settings) => settings.cabinPtt)
  const patch = useSettings((settings) => settings.patch)
  const calls = useRoomCalls()
  const microphone = useVoiceReading(calls, readStatus)
  const level = useVoiceLevel(calls)
  return (
    <div className="cabin-threshold">
      <Switch
        label="Автоматический порог голоса"
        checked={auto}
        onChange={(cabinVoiceThresholdAuto) => patch({ cabinVoiceThresholdAuto })}
      />
      {!auto && (
        <p className="cabin-audio-value">
          Порог срабатывания <output>{threshold} дБ</output>
        </p>
      )}
      <div className="cabin-meter">
        <span
          className={`cabin-meter-level${level?.passing ? ' cabin-meter-passing' : ''}`}
          style={{ '--level': `${meterPercent(level?.db ?? QUIETEST_DB)}%` } as CSSProperties}
        />
        {auto && level && (
          <i style={{ '--level': `${meterPercent(level.threshold)}%` } as CSSProperties} title="Порог сейчас" />
        )}
      </div>
      {!auto && (
        <Slider
          label="Порог срабатывания"
          aria-valuetext={`${threshold} дБ`}
          min={QUIETEST_DB}
          max={LOUDEST_DB}
          step={1}
          value={threshold}
          onChange={(cabinVoiceThresholdDb) => patch({ cabinVoiceThresholdDb })}
        />
      )}
      <ThresholdNote
        ptt={ptt}
        heard={level !== null}
        active={microphone?.active}
        gated={microphone?.thresholdAvailable}
      />
    </div>
  )
}

function ThresholdNote({
  ptt,
  heard,
  active,
  gated,
}: {
  ptt: boolean
  heard: boolean
  active?: boolean
  gated?: boolean
}) {
  // The order matters: a usable threshold asks for the microphone, whether or not it is active.
  // Without one, an active microphone means that this device can't do it, and otherwise the
  // microphone isn't running. A missing status ends in the last text.
  const silence = gated
    ? 'Включите микрофон, чтобы проверить уровень.'
    : active
      ? 'Порог и шкала недоступны на этом устройстве.'
      : 'Шкала доступна при работающем микрофоне в каюте.'
  // Push-to-talk goes first, even while a level is heard. Without it, a heard level makes this
  // false, and no paragraph is drawn.
  const note = ptt ? 'В режиме рации звук передаётся при удержании кнопки.' : !heard && silence
  return note && <p className="ui-hint">{note}</p>
}
