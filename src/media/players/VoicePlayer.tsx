import { useEffect, useRef, useState } from 'react'
import { IconButton } from '@/look/controls/IconButton'
import { applyAudioOutput } from '@/media/ports'
import { SpeedControl, VolumeControl } from '@/media/players/PlaybackControls'
import { formatSpeed, positiveOrZero } from '@/media/players/playbackFormats'
import { SeekBar } from '@/media/players/SeekBar'
import { cue, usePlayback } from '@/media/players/usePlayback'
import './players.css'

const VOICE_SPEED_MIN = 0.1
const VOICE_SPEED_MAX = 3
const VOICE_SPEED_DEFAULT = 1

/** Where somebody stopped listening who went to another chat meanwhile. */
const leftAt = new Map<string, number>()

function notePlace(src: string, { currentTime, duration }: HTMLMediaElement): void {
  if (positiveOrZero(duration)) leftAt.set(src, currentTime < duration ? currentTime : 0) // else it was never heard
}

/** Plays a voice message or another sound. */
export const VoicePlayer = ({ src }: { src: string }) => <Player key={src} src={src} />

function Player({ src }: { src: string }) {
  const audio = useRef<HTMLAudioElement>(null)
  const [speed, setSpeed] = useState(VOICE_SPEED_DEFAULT)
  const [volume, setVolume] = useState(1)
  const { playing, toggle } = usePlayback(audio, speed, volume)

  useEffect(() => {
    const element = audio.current
    if (!element) return
    applyAudioOutput(element)
    return () => notePlace(src, element)
  }, [src])

  return (
    <div className="voice">
      <audio
        ref={audio}
        src={src}
        preload="metadata"
        onLoadedMetadata={({ currentTarget }) => cue(currentTarget, leftAt.get(src) ?? 0)}
        onEnded={({ currentTarget }) => (currentTarget.currentTime = 0)}
      />
      <IconButton
        className="voice-play"
        icon={playing ? 'pause' : 'play'}
        label={playing ? 'Пауза' : 'Слушать'}
        onClick={toggle}
      />
      <SeekBar label="Позиция" mediaRef={audio} />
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
