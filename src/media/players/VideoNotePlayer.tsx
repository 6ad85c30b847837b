import { type CSSProperties, useRef, useState } from 'react'
import { IconButton } from '@/look/controls/IconButton'
import { Icon } from '@/look/icons/Icon'
import { detectLetterbox } from '@/media/players/letterbox'
import { play, usePlayback } from '@/media/players/usePlayback'
import { type Playback, VideoNoteTheatre } from '@/media/players/VideoNoteTheatre'
import './videoNote.css'

const DETECT_INTERVAL_MS = 400
/** Less isn't worth a blurred picture. */
const SMALLEST_ZOOM = 1.02

/** A video note in its bubble: round, looping, with a button to see it larger. */
export const VideoNotePlayer = ({ src }: { src: string }) => <Player key={src} src={src} />

/** Zooms the picture until its dark borders lie outside the circle. */
function useCrop() {
  const [crop, setCrop] = useState<CSSProperties>()
  const lookedAt = useRef(-Infinity)
  /** Looks at frames until one is bright enough to judge. */
  const look = (video: HTMLVideoElement) => {
    const now = performance.now()
    if (now - lookedAt.current < DETECT_INTERVAL_MS) return
    lookedAt.current = now
    const { rect, warmup } = detectLetterbox(video)
    if (warmup) return
    lookedAt.current = Infinity
    const scale = rect ? Math.max(video.videoWidth / rect.w, video.videoHeight / rect.h) : 1
    if (scale > SMALLEST_ZOOM) setCrop({ transform: `scale(${scale.toFixed(3)})` })
  }
  /** A paused video can be read a moment after it says that its first frame is there. */
  const lookAtFirst = (video: HTMLVideoElement) => {
    for (let moment = 1; moment <= 3; moment++) setTimeout(() => look(video), moment * DETECT_INTERVAL_MS)
  }
  return { crop, look, lookAtFirst }
}

function Player({ src }: { src: string }) {
  const bubble = useRef<HTMLVideoElement>(null)
  const [speed, setSpeed] = useState(1)
  const [volume, setVolume] = useState(1)
  /** Where the theatre takes over; it is open as long as this is set. */
  const [theatre, setTheatre] = useState<Playback>()
  const { crop, look, lookAtFirst } = useCrop()
  const { playing, toggle } = usePlayback(bubble, speed, volume)

  function open() {
    const video = bubble.current
    if (!video) return
    setTheatre({ position: video.currentTime, playing })
    video.pause()
  }
  function close({ position, playing: goesOn }: Playback) {
    setTheatre(undefined)
    const video = bubble.current
    if (!video) return
    video.currentTime = position
    if (goesOn) play(video)
  }

  return (
    <div className="note">
      <button type="button" className="note-circle" title={playing ? 'Пауза' : 'Смотреть'} onClick={toggle}>
        <video
          ref={bubble}
          src={src}
          style={crop}
          loop
          playsInline
          preload="metadata"
          onLoadedData={({ currentTarget }) => lookAtFirst(currentTarget)}
          onTimeUpdate={({ currentTarget }) => look(currentTarget)}
        />
        {!playing && <Icon name="play" size={40} />}
      </button>
      <IconButton className="note-larger" icon="fullscreen" label="Открыть больше" onClick={open} />
      {theatre && (
        <VideoNoteTheatre
          src={src}
          start={theatre}
          crop={crop}
          speed={speed}
          volume={volume}
          onSpeed={setSpeed}
          onVolume={setVolume}
          onClose={close}
        />
      )}
    </div>
  )
}
