import { useState } from 'react'
import type { MusicRoomSnapshot } from '@/cabins/musicRoomSnapshot'
import { YANDEX_MUSIC_REFUSAL } from '@/cabinui/tresic/musicLink'
import type { PlayerView } from '@/cabinui/tresic/playerView'
import { useRecognition } from '@/cabinui/tresic/RecognizedSong'
import { withMusic } from '@/cabinui/tresic/withMusic'
import { Slider } from '@/look/controls/Slider'
import { Icon } from '@/look/icons/Icon'
import { formatPlayerTime } from '@/media/players/playbackFormats'
import { isServiceTrack } from '@/music/wire/trackAddress'

interface NowPlayingProps {
  music: MusicRoomSnapshot
  view: PlayerView
}

/** The song, and where it is. */
export function NowPlaying({ music: { room, nowPlaying }, view }: NowPlayingProps) {
  const recognized = useRecognition(room)
  if (!nowPlaying) return view.hostNick ? <p className="tresic-hint">Ведёт {view.hostNick}</p> : null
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
        <strong>{track.title || 'Без названия'}</strong>
        <span>{[track.artist || track.by, genre].filter(Boolean).join(' · ')}</span>
      </div>
      {isServiceTrack(track) ? (
        <p className="tresic-hint">{YANDEX_MUSIC_REFUSAL}</p>
      ) : (
        <Place key={track.id} view={view} />
      )}
    </div>
  )
}

function Place({ view: { duration, position, status, canControl } }: { view: PlayerView }) {
  const [preview, setPreview] = useState<number>()
  const [dragging, setDragging] = useState(false)
  const shown = preview ?? position
  const seek = (value: number) => withMusic(({ controls }) => controls.seek(value))
  return (
    <div className="tresic-place">
      {duration > 0 && (
        <Slider
          label="Позиция трека"
          min={0}
          max={duration}
          step={1}
          value={shown}
          disabled={!canControl}
          onPointerDown={() => setDragging(true)}
          onPointerUp={() => {
            setDragging(false)
            setPreview(undefined)
            if (preview !== undefined) seek(preview)
          }}
          onPointerCancel={() => {
            setDragging(false)
            setPreview(undefined)
          }}
          onChange={(value) => (dragging ? setPreview(value) : seek(value))}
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
