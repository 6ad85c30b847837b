import { useState } from 'react'
import { KaraokeLines } from '@/domvara/cards/KaraokeLines'
import { currentCountdown, currentPosition } from '@/domvara/player/hostClock'
import { seekTo } from '@/domvara/player/queueActions'
import { formatCountdown, formatTrackTime } from '@/domvara/player/trackTimes'
import { useView } from '@/domvara/screen/screenView'
import { useShuttle, useTicks } from '@/domvara/screen/useShuttle'
import type { ShuttleTrack } from '@/domvara/state/records'
import { Slider } from '@/look/controls/Slider'

const STEP_MS = 500

/** Each seek is a new start for everybody: while the slider is dragged, only its own place moves. */
function PlaceSlider({ position, most, disabled }: { position: number; most: number; disabled: boolean }) {
  const { report } = useView()
  const [dragged, setDragged] = useState<number | null>(null)
  const settle = (place: number | undefined) => {
    setDragged(null)
    if (place !== undefined) report(seekTo(place))
  }
  return (
    <>
      <Slider
        label="Позиция трека"
        min={0}
        max={most}
        step={STEP_MS}
        value={dragged ?? Math.min(position, most)}
        disabled={disabled}
        onChange={setDragged}
        onSettle={settle}
      />
      <span className="household-times">
        {formatTrackTime(dragged ?? position)} / {formatTrackTime(most === 1 ? 0 : most)}
      </span>
    </>
  )
}

/** Where the track is: follows the clock, while the card around it stands still. */
export function TrackPlace({ track, isDj, guessing }: { track: ShuttleTrack; isDj: boolean; guessing: boolean }) {
  const { isHere, lines, playback } = useShuttle((state) => ({
    isHere: state.available.includes(track.id),
    lines: state.lyrics.get(track.id),
    playback: state.playback, // a paused track moves only when somebody seeks
  }))
  useTicks(!playback.paused)
  const position = currentPosition()
  const countdown = currentCountdown()
  return (
    <>
      <div className="household-place" aria-live="off">
        <PlaceSlider position={position} most={Math.max(1, track.durationMs)} disabled={!isDj} />
      </div>
      <p className="household-countdown" role="status">
        {countdown > 0 && `Старт через ${formatCountdown(countdown)} – одновременно у всех`}
      </p>
      {!isHere && <p className="ui-hint">Файл ещё копируется из окна тремзора…</p>}
      {lines && lines.length > 0 && !guessing && <KaraokeLines lines={lines} position={position} />}
    </>
  )
}
