import { FileButton } from '@/domvara/cards/FileButton'
import { QuizPanel } from '@/domvara/cards/QuizPanel'
import { SleepTimerPanel } from '@/domvara/cards/SleepTimerPanel'
import { TrackPlace } from '@/domvara/cards/TrackPlace'
import { TrackQueue } from '@/domvara/cards/TrackQueue'
import { releaseDjSign, takeDjSign } from '@/domvara/player/djSign'
import { isDj as isOwnSign } from '@/domvara/player/hostClock'
import { addAudioFile, stopTrack, togglePause } from '@/domvara/player/queueActions'
import { useView } from '@/domvara/screen/screenView'
import { useShuttle } from '@/domvara/screen/useShuttle'
import type { ShuttleState } from '@/domvara/state/records'
import { Button } from '@/look/controls/Button'
import { Card } from '@/look/controls/Card'
import { useBusy } from '@/look/controls/useBusy'

/** Who holds the sign, and whether the clocks agree. */
function djLine(state: ShuttleState): string {
  const { playback, participants, djLost, clock } = state
  const dj = participants.find(({ peerId }) => peerId === playback.djId)
  const holder = dj && `Тремзор: ${dj.name}${dj.self ? ' (вы)' : ''}`
  const nobody = playback.djId === null ? 'Тремзора нет. Возьмите знак, чтобы вести плеер.' : 'Тремзор вне каюты.'
  const followsOther = playback.djId !== null && !isOwnSign() && !djLost
  const clocks = clock ? ` · часы сверены, RTT ${Math.round(clock.rtt)} мс` : ' · часы сверяются…'
  return (holder ?? nobody) + (followsOther ? clocks : '')
}

function DjControls() {
  const { report } = useView()
  const [busy, watch] = useBusy()
  const { hasTrack, paused } = useShuttle(({ playback }) => ({
    hasTrack: playback.trackId !== null,
    paused: playback.paused,
  }))
  return (
    <div className="household-panel ui-buttons">
      <FileButton
        label="Аудиофайл"
        accept="audio/*"
        busy={busy}
        onFile={(file) => report(watch(addAudioFile(file)), `«${file.name}» в очереди.`)}
      >
        Добавить аудиофайл
      </FileButton>
      {hasTrack && (
        <>
          <Button icon={paused ? 'play' : 'pause'} onClick={() => report(togglePause())}>
            {paused ? 'Продолжить' : 'Пауза'}
          </Button>
          <Button icon="stop" onClick={() => report(stopTrack())}>
            Стоп
          </Button>
        </>
      )}
    </div>
  )
}

/** What everybody in the channel hears in step. */
export function PlayerCard() {
  const { report } = useView()
  const { isDj, isFree, holder, track, guessing } = useShuttle((state) => ({
    isDj: isOwnSign(),
    isFree: state.playback.djId === null || state.djLost,
    holder: djLine(state),
    track: state.queue.find(({ id }) => id === state.playback.trackId),
    guessing: state.quiz !== null && state.quiz.result === null,
  }))
  return (
    <Card aria-label="Плеер">
      <header className="household-card-head">
        <div>
          <h3>{guessing ? 'Что это за трек?' : (track?.name ?? 'Очередь пуста')}</h3>
          <p className="ui-hint">{holder}</p>
        </div>
        {isDj ? (
          <Button small onClick={() => report(releaseDjSign())}>
            Снять знак
          </Button>
        ) : (
          isFree && (
            <Button small onClick={() => report(takeDjSign(), 'Вы тремзор каюты.')}>
              Стать тремзором
            </Button>
          )
        )}
      </header>
      {track && <TrackPlace key={track.id} track={track} isDj={isDj} guessing={guessing} />}
      <QuizPanel isDj={isDj} />
      <SleepTimerPanel isDj={isDj} />
      {isDj && <DjControls />}
      <TrackQueue isDj={isDj} guessing={guessing} />
      <p className="ui-hint">Аудиофайл до 40 МБ. Ссылки из сервисов звука не дают – их можно только предложить ниже.</p>
    </Card>
  )
}
