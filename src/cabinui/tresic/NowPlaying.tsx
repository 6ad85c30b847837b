import { type KeyboardEvent, useEffect, useRef, useState } from 'react'
import type { MusicRoomSnapshot } from '@/cabins/musicRoomSnapshot'
import { YANDEX_MUSIC_REFUSAL } from '@/cabinui/tresic/musicLink'
import type { PlayerView } from '@/cabinui/tresic/playerView'
import { useRecognition } from '@/cabinui/tresic/RecognizedSong'
import { withMusic } from '@/cabinui/tresic/withMusic'
import { Slider } from '@/look/controls/Slider'
import { Icon } from '@/look/icons/Icon'
import { formatPlayerTime } from '@/media/players/playbackFormats'
import { MUSIC_START_LEAD_MS } from '@/music/timeline/hostActions'
import { isServiceTrack } from '@/music/wire/trackAddress'

interface NowPlayingProps {
  music: MusicRoomSnapshot
  view: PlayerView
}

/** The song, and where it is. */
export function NowPlaying({ music: { room, nowPlaying }, view }: NowPlayingProps) {
  const recognized = useRecognition(room)
  if (!nowPlaying) return view.hostNick ? <p className="ui-hint">Ведёт {view.hostNick}</p> : null
  const { track, loaded } = nowPlaying
  const genre = recognized?.source === 'queue' && recognized.genre
  return (
    <div className="tresic-now">
      {loaded?.coverUrl ? (
        <img src={loaded.coverUrl} alt="" className="tresic-cover" />
      ) : (
        <span className="tresic-cover">
          <Icon name="music" />
        </span>
      )}
      <div className="tresic-song">
        <strong className="ui-cut">{track.title || 'Без названия'}</strong>
        <span className="ui-cut">{[track.artist || track.by, genre].filter(Boolean).join(' · ')}</span>
      </div>
      {isServiceTrack(track) ? <p className="ui-hint">{YANDEX_MUSIC_REFUSAL}</p> : <Place key={track.id} view={view} />}
    </div>
  )
}

/** A new start for everybody; the host takes no second press so soon after the first. */
const SEEK_GAP_MS = 600
/** Until the host's answer is there. */
const ANSWER_MS = 1000
const KEY_STEP_MS = 5000
const KEY_STEPS = new Map([
  ['ArrowLeft', -KEY_STEP_MS],
  ['ArrowDown', -KEY_STEP_MS],
  ['ArrowRight', KEY_STEP_MS],
  ['ArrowUp', KEY_STEP_MS],
])

/** Seeks at once, and of many presses in a row to the last place. It stays on the slider until the music is there. */
function useSeek() {
  const [chosen, choose] = useState<number>()
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined)
  const soughtAt = useRef(Number.NEGATIVE_INFINITY)
  useEffect(() => () => clearTimeout(timer.current), [])
  const drag = (place: number) => {
    choose(place)
    clearTimeout(timer.current)
  }
  const seek = (place: number) => {
    drag(place)
    timer.current = setTimeout(
      () => {
        soughtAt.current = performance.now()
        withMusic(({ controls }) => controls.seek(place))
        timer.current = setTimeout(() => choose(undefined), MUSIC_START_LEAD_MS + ANSWER_MS)
      },
      Math.max(0, soughtAt.current + SEEK_GAP_MS - performance.now()),
    )
  }
  return { chosen, drag, seek, stay: () => choose(undefined) }
}

function Place({ view: { duration, position, status, canControl } }: { view: PlayerView }) {
  const { chosen, drag, seek, stay } = useSeek()
  const shown = chosen ?? position
  const onKeyDown = (event: KeyboardEvent) => {
    const step = KEY_STEPS.get(event.key)
    if (step === undefined) return
    event.preventDefault() // the slider's own step is a thousandth of a second
    seek(Math.min(duration, Math.max(0, shown + step)))
  }
  return (
    <div className="tresic-place">
      {duration > 0 && (
        <Slider
          label="Позиция трека"
          aria-valuetext={formatPlayerTime(shown / 1000)}
          min={0}
          max={duration}
          step={1}
          value={shown}
          disabled={!canControl}
          onKeyDown={onKeyDown}
          onChange={drag}
          onSettle={(place) => (place === undefined ? stay() : seek(place))}
        />
      )}
      <p className="tresic-times">
        <span>{formatPlayerTime(shown / 1000)}</span>
        <span role="status">{status}</span>
        <span>{formatPlayerTime(duration / 1000)}</span>
      </p>
    </div>
  )
}
