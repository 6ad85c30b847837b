import { type CSSProperties, useEffect, useRef, useState } from 'react'
import { IconButton } from '@/look/controls/IconButton'
import { Slider } from '@/look/controls/Slider'
import { Icon } from '@/look/icons/Icon'
import { Overlay } from '@/look/overlay/Overlay'
import { SpeedControl, VolumeControl } from '@/media/players/PlaybackControls'
import { formatPlayerTime, positiveOrZero } from '@/media/players/playbackFormats'

export interface Playback {
  /** Seconds. */
  position: number
  playing: boolean
  /** 0 while unknown. */
  duration: number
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

const SEEK_INTERVAL_MS = 100
/** How far one can seek while no duration is known. */
const ASSUMED_DURATION_S = 60

/** Seeks at most ten times a second, and ends exactly where the user let go. */
function useSeeking(apply: (to: number) => void) {
  const pending = useRef<number>(undefined)
  const timer = useRef<ReturnType<typeof setTimeout>>(undefined)
  const seeking = useRef(false)
  const seekNow = () => {
    clearTimeout(timer.current)
    timer.current = undefined
    if (pending.current === undefined) return
    apply(pending.current)
    pending.current = undefined
  }
  useEffect(() => () => clearTimeout(timer.current), [])
  return {
    isSeeking: () => seeking.current,
    seek: (to: number) => {
      seeking.current = true
      pending.current = to
      timer.current ??= setTimeout(seekNow, SEEK_INTERVAL_MS)
    },
    release: () => {
      seekNow()
      seeking.current = false
    },
  }
}

/** A video note, larger and with its controls. */
export function VideoNoteTheatre({ src, start, crop, speed, volume, ...on }: VideoNoteTheatreProps) {
  const video = useRef<HTMLVideoElement>(null)
  const [playing, setPlaying] = useState(false)
  const [position, setPosition] = useState(start.position)
  const [duration, setDuration] = useState(start.duration)
  const { isSeeking, seek, release } = useSeeking((to) => {
    if (video.current) video.current.currentTime = Math.min(duration || ASSUMED_DURATION_S, Math.max(0, to))
  })

  useEffect(() => {
    const element = video.current
    if (!element) return
    element.currentTime = start.position
    if (start.playing) element.play().catch(() => {}) // stays paused, as it shows
  }, [start])
  useEffect(() => {
    if (!video.current) return
    video.current.playbackRate = speed
    video.current.volume = volume
  }, [speed, volume])

  function toggle() {
    const element = video.current
    if (!element) return
    if (element.paused) element.play().catch(() => {})
    else element.pause()
  }
  function close() {
    const element = video.current
    on.onClose({ position: element?.currentTime ?? position, playing: Boolean(element && !element.paused), duration })
  }

  const end = Math.max(duration, position + 0.25, 0.25)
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
              onPlay={() => setPlaying(true)}
              onPause={() => setPlaying(false)}
              onTimeUpdate={({ currentTarget }) => {
                setDuration((before) => positiveOrZero(currentTarget.duration) || before)
                if (!isSeeking()) setPosition(currentTarget.currentTime)
              }}
            />
            {!playing && <Icon name="play" size={56} />}
          </button>
          <div>
            <Slider
              label="Перемотка"
              min={0}
              max={end}
              step={0.05}
              value={position}
              onChange={(to) => {
                setPosition(to)
                seek(to)
              }}
              onPointerUp={release}
              onLostPointerCapture={release}
              onBlur={release}
              onKeyUp={release}
            />
            <div className="voice-times">
              <span>{formatPlayerTime(position)}</span>
              <span>{formatPlayerTime(end)}</span>
            </div>
          </div>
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
