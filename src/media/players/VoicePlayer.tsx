import { useEffect, useRef, useState } from 'react'
import { Slider } from '@/look/controls/Slider'
import { IconButton } from '@/look/controls/IconButton'
import { applyAudioOutput } from '@/media/ports'
import { SpeedControl, VolumeControl } from '@/media/players/PlaybackControls'
import { formatPlayerTime, formatSpeed, positiveOrZero } from '@/media/players/playbackFormats'
import './players.css'

const VOICE_SPEED_MIN = 0.1
const VOICE_SPEED_MAX = 3
const VOICE_SPEED_DEFAULT = 1

/** Beyond the end of any recording: seeking there makes the browser find out where the end is. */
const FAR_AWAY_S = 1e101
/** How much longer than heard a recording of unknown length looks. */
const UNKNOWN_REST_S = 0.25

/** Plays a voice message or another sound. */
export const VoicePlayer = ({ src }: { src: string }) => <Player key={src} src={src} />

function Player({ src }: { src: string }) {
  const audio = useRef<HTMLAudioElement>(null)
  const [playing, setPlaying] = useState(false)
  const [position, setPosition] = useState(0)
  const [duration, setDuration] = useState(0)
  const [speed, setSpeed] = useState(VOICE_SPEED_DEFAULT)
  const [volume, setVolume] = useState(1)
  const dragging = useRef(false)
  /** The element is on its way to the far end and back. */
  const measuring = useRef(false)

  useEffect(() => {
    if (audio.current) applyAudioOutput(audio.current)
  }, [])
  useEffect(() => {
    if (!audio.current) return
    audio.current.preservesPitch = true
    audio.current.playbackRate = speed
    audio.current.volume = volume
  }, [speed, volume])

  function follow() {
    const element = audio.current
    if (!element || dragging.current || measuring.current) return
    setPosition(element.currentTime)
    const known = positiveOrZero(element.duration)
    setDuration((before) => Math.max(before, known || element.currentTime + UNKNOWN_REST_S))
  }

  useEffect(() => {
    if (!playing) return
    let frame = requestAnimationFrame(function next() {
      follow()
      frame = requestAnimationFrame(next)
    })
    return () => cancelAnimationFrame(frame)
  }, [playing])

  function measure(element: HTMLAudioElement) {
    if (positiveOrZero(element.duration)) return setDuration(element.duration)
    measuring.current = true
    element.currentTime = FAR_AWAY_S
  }
  function endMeasuring(element: HTMLAudioElement) {
    measuring.current = false
    setDuration(positiveOrZero(element.duration))
    element.currentTime = 0
  }
  function onTime(element: HTMLAudioElement) {
    if (measuring.current) endMeasuring(element)
    else if (!playing) follow()
  }

  function toggle() {
    const element = audio.current
    if (!element) return
    if (!element.paused) return element.pause()
    if (measuring.current) endMeasuring(element)
    element.play().catch(() => setPlaying(false)) // not allowed yet, or nothing that can be played
  }
  function seek(to: number) {
    dragging.current = true
    if (audio.current) audio.current.currentTime = to
    setPosition(to)
  }
  const release = () => {
    dragging.current = false
  }

  const end = Math.max(duration, position, 0.01)
  return (
    <div className="voice">
      <audio
        ref={audio}
        src={src}
        preload="metadata"
        onLoadedMetadata={({ currentTarget }) => measure(currentTarget)}
        onDurationChange={({ currentTarget }) => measuring.current && onTime(currentTarget)}
        onTimeUpdate={({ currentTarget }) => onTime(currentTarget)}
        onPlay={() => setPlaying(true)}
        onPause={() => setPlaying(false)}
        onEnded={({ currentTarget }) => {
          setDuration(positiveOrZero(currentTarget.duration) || currentTarget.currentTime)
          currentTarget.currentTime = 0
          setPosition(0)
        }}
      />
      <IconButton
        className="voice-play"
        icon={playing ? 'pause' : 'play'}
        label={playing ? 'Пауза' : 'Слушать'}
        onClick={toggle}
      />
      <div className="voice-place">
        <Slider
          label="Позиция"
          min={0}
          max={end}
          step={0.05}
          value={position}
          onChange={seek}
          onPointerUp={release}
          onMouseUp={release}
          onTouchEnd={release}
          onKeyUp={release}
        />
        <div className="voice-times">
          <span>{formatPlayerTime(position)}</span>
          <span>{formatPlayerTime(end)}</span>
        </div>
      </div>
      <SpeedControl
        label="Скорость воспроизведения"
        min={VOICE_SPEED_MIN}
        max={VOICE_SPEED_MAX}
        speed={speed}
        text={formatSpeed(speed)}
        onChange={setSpeed}
      />
      <VolumeControl volume={volume} onChange={setVolume} />
    </div>
  )
}
