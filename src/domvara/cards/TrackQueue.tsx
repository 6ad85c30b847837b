import { LyricsUploadButton } from '@/domvara/cards/LyricsUploadButton'
import { playTrack, removeTrack } from '@/domvara/player/queueActions'
import { formatTrackTime } from '@/domvara/player/trackTimes'
import { useView } from '@/domvara/screen/screenView'
import { useShuttle } from '@/domvara/screen/useShuttle'
import { Button } from '@/look/controls/Button'

const MIB = 1024 * 1024

export function TrackQueue({ isDj, guessing }: { isDj: boolean; guessing: boolean }) {
  const { report } = useView()
  const { queue, available, lyrics, trackId } = useShuttle((state) => ({
    queue: state.queue,
    available: state.available,
    lyrics: state.lyrics,
    trackId: state.playback.trackId,
  }))
  if (queue.length === 0) return null
  if (guessing) return <p className="ui-hint">Очередь скрыта до конца раунда.</p>
  return (
    <ol className="household-queue">
      {queue.map(({ id, name, durationMs, size }) => (
        <li key={id} aria-current={id === trackId || undefined}>
          <div className="household-grow">
            <strong>{name}</strong>
            <small>
              {formatTrackTime(durationMs)} · {(size / MIB).toFixed(1)} МБ{!available.includes(id) && ' · копируется'}
            </small>
          </div>
          {isDj && (
            <div className="ui-buttons">
              <Button small onClick={() => report(playTrack(id))}>
                Играть
              </Button>
              <LyricsUploadButton trackId={id} hasLyrics={lyrics.has(id)} />
              <Button small kind="plain" aria-label={`Убрать ${name}`} onClick={() => report(removeTrack(id))}>
                Убрать
              </Button>
            </div>
          )}
        </li>
      ))}
    </ol>
  )
}
