import { type CSSProperties, useRef } from 'react'
import { IconButton } from '@/look/controls/IconButton'
import { Icon } from '@/look/icons/Icon'
import { Overlay } from '@/look/overlay/Overlay'
import { SpeedControl, VolumeControl } from '@/media/players/PlaybackControls'
import { positiveOrZero } from '@/media/players/playbackFormats'
import { SeekBar } from '@/media/players/SeekBar'
import { cue, usePlayback } from '@/media/players/usePlayback'

export interface Playback {
  /** Seconds. */
  position: number
  playing: boolean
}

interface VideoNoteTheatreProps {
  src: string
  start: Playback
  crop?: CSSProperties
  speed: number
  volume: number
  onSpeed: (speed: number) => void
  onVolume: (volume: number) => void
  /** Where the bubble goes on. */
  onClose: (end: Playback) => void
}

/** A video note, larger and with its controls. */
export function VideoNoteTheatre({ src, start, crop, speed, volume, ...on }: VideoNoteTheatreProps) {
  const video = useRef<HTMLVideoElement>(null)
  const { playing, toggle } = usePlayback(video, speed, volume)
  function close() {
    const element = video.current
    // Without a length it has not arrived at its start yet.
    on.onClose(element && positiveOrZero(element.duration) ? { position: element.currentTime, playing } : start)
  }

  return (
    <Overlay modal onDismiss={close} firstFocus={(overlay) => overlay.querySelector<HTMLElement>('[role="dialog"]')}>
      <div
        className="theatre"
        role="dialog"
        aria-modal
        aria-label="Кака"
        tabIndex={-1}
        onClick={({ target, currentTarget }) => target === currentTarget && close()}
      >
        <div className="theatre-card">
          <header>
            <Icon name="poop" />
            <h2>Кака</h2>
            <IconButton icon="close" label="Закрыть" onClick={close} />
          </header>
          <button type="button" className="note-circle" title={playing ? 'Пауза' : 'Смотреть'} onClick={toggle}>
            <video
              ref={video}
              src={src}
              style={crop}
              playsInline
              onLoadedMetadata={({ currentTarget }) => cue(currentTarget, start.position, start.playing)}
            />
            {!playing && <Icon name="play" size={56} />}
          </button>
          <SeekBar label="Перемотка" mediaRef={video} />
          <SpeedControl
            label="Скорость"
            min={0.5}
            max={2.5}
            speed={speed}
            text={`${speed.toFixed(1)}×`}
            onChange={on.onSpeed}
          />
          <VolumeControl volume={volume} onChange={on.onVolume} />
        </div>
      </div>
    </Overlay>
  )
}
