import { type RefObject, useEffect, useRef, useState } from 'react'
import { Slider } from '@/look/controls/Slider'
import { formatPlayerTime, positiveOrZero } from '@/media/players/playbackFormats'
import './players.css'

/** How much longer than played a recording of unknown length looks. */
const UNKNOWN_REST_S = 0.25
/** A drag seeks no more often: each seek decodes. */
const SEEK_INTERVAL_MS = 100

interface SeekBarProps {
  label: string
  mediaRef: RefObject<HTMLMediaElement | null>
}

/** In seconds; the position moves with every frame while the element plays. */
function useTimeline(mediaRef: SeekBarProps['mediaRef']) {
  const [position, setPosition] = useState(0)
  const [duration, setDuration] = useState(0)
  useEffect(() => {
    const element = mediaRef.current
    if (!element) return
    const listening = new AbortController()
    let frame = 0
    const follow = () => {
      const known = positiveOrZero(element.duration)
      if (known) setDuration(known)
      if (!element.seeking) setPosition(element.currentTime)
      cancelAnimationFrame(frame)
      if (!element.paused) frame = requestAnimationFrame(follow)
    }
    for (const event of ['durationchange', 'timeupdate', 'play'])
      element.addEventListener(event, follow, { signal: listening.signal })
    follow()
    return () => {
      listening.abort()
      cancelAnimationFrame(frame)
    }
  }, [mediaRef])

  function seek(to: number) {
    const element = mediaRef.current
    if (element) element.currentTime = to
    setPosition(to)
  }
  return { position, duration, seek }
}

/** The place in a recording, with its times. A drag ends exactly where the user let go. */
export function SeekBar({ label, mediaRef }: SeekBarProps) {
  const { position, duration, seek } = useTimeline(mediaRef)
  /** Where the finger is, while the element is still on its way there. */
  const [dragged, setDragged] = useState<number>()
  const wanted = useRef<{ to?: number; timer?: ReturnType<typeof setTimeout> }>({})
  useEffect(() => () => clearTimeout(wanted.current.timer), [])

  function catchUp() {
    const { to, timer } = wanted.current
    clearTimeout(timer)
    wanted.current = {}
    if (to !== undefined) seek(to)
  }
  function move(to: number) {
    wanted.current = { to, timer: wanted.current.timer ?? setTimeout(catchUp, SEEK_INTERVAL_MS) }
    setDragged(to)
  }
  function settle() {
    catchUp()
    setDragged(undefined)
  }

  const shown = dragged ?? position
  const end = duration ? Math.max(duration, position) : position + UNKNOWN_REST_S
  return (
    <div>
      <Slider
        label={label}
        aria-valuetext={formatPlayerTime(shown)}
        min={0}
        max={end}
        step={0.05}
        value={shown}
        onChange={move}
        onSettle={settle}
      />
      <div className="playback-times">
        <span>{formatPlayerTime(shown)}</span>
        <span>{formatPlayerTime(end)}</span>
      </div>
    </div>
  )
}
