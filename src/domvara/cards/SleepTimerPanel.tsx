import { formatHourMinute } from '@/chat/list/timeLabels'
import { setSleepTimer, SLEEP_PRESETS_MIN, sleepEndsAtLocal } from '@/domvara/player/sleepTimer'
import { useView } from '@/domvara/screen/screenView'
import { useShuttle } from '@/domvara/screen/useShuttle'
import { Button } from '@/look/controls/Button'

/** When the music fades for everybody. */
export function SleepTimerPanel({ isDj }: { isDj: boolean }) {
  const { report } = useView()
  const { sleep, hasTrack } = useShuttle((state) => ({
    sleep: state.sleep,
    clock: state.clock, // the time is told by the DJ's clock, and shown by this one
    hasTrack: state.playback.trackId !== null,
  }))
  if (!isDj && !sleep) return null
  const endsAt = sleepEndsAtLocal()
  return (
    <div className="household-panel">
      {endsAt === null ? (
        <p className="ui-hint">Таймер сна: музыка плавно стихнет у всех.</p>
      ) : (
        <p role="status">Таймер сна: музыка плавно стихнет у всех к {formatHourMinute(endsAt)}.</p>
      )}
      {isDj && (
        <div className="ui-buttons">
          {SLEEP_PRESETS_MIN.map((minutes) => (
            <Button
              key={minutes}
              small
              onClick={() => report(setSleepTimer(minutes), `Музыка стихнет через ${minutes} мин.`)}
            >
              {minutes} мин
            </Button>
          ))}
          <Button
            small
            disabled={!hasTrack}
            onClick={() => report(setSleepTimer('track'), 'Музыка стихнет в конце трека.')}
          >
            После трека
          </Button>
          {sleep && (
            <Button small kind="plain" onClick={() => report(setSleepTimer(null), 'Таймер сна выключен.')}>
              Выключить таймер
            </Button>
          )}
        </div>
      )}
    </div>
  )
}
