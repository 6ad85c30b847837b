import { useEffect, useReducer } from 'react'
import { hasOwnSound, type ReadSource, type ReadVideo } from '@/callui/viewer/viewerSource'
import {
  flipMediaFit,
  getMediaFit,
  onMediaViewerChange,
  readMediaVolume,
  setMediaVolume,
  toggleMediaMute,
} from '@/callui/viewer/viewerState'
import { IconButton } from '@/look/controls/IconButton'
import { Slider } from '@/look/controls/Slider'

export interface ViewerParts {
  readVideo: ReadVideo
  readSource: ReadSource
}

const LOOK_AGAIN_MS = 1000

/** What the element says now; it changes without React. */
export function useViewing({ readVideo, readSource }: ViewerParts) {
  const [, refresh] = useReducer((round: number) => round + 1, 0)
  useEffect(() => {
    const stop = onMediaViewerChange(readVideo(), refresh)
    const timer = setInterval(refresh, LOOK_AGAIN_MS)
    refresh()
    return () => {
      stop()
      clearInterval(timer)
    }
  }, [readVideo])
  const video = readVideo()
  const source = readSource()
  return { video, source, fit: getMediaFit(video), sound: readMediaVolume(video, source.viewerAudio) }
}

/** The volume of this viewing alone. */
export function ViewerVolume({ video, source, sound }: ReturnType<typeof useViewing>) {
  const percent = sound.muted ? 0 : Math.round(sound.volume * 100)
  return (
    <>
      <Slider
        label="Громкость просмотра у меня"
        aria-valuetext={`${percent} %`}
        min={0}
        max={Math.round(sound.max * 100)}
        step={5}
        value={percent}
        disabled={!video}
        onChange={(value) => setMediaVolume(video, value / 100, source.viewerAudio)}
      />
      <output>{percent}%</output>
    </>
  )
}

/** Volume and fit of the viewed video. */
export function MediaViewerControls(parts: ViewerParts) {
  const viewing = useViewing(parts)
  const { video, source, fit, sound } = viewing
  const cover = fit === 'cover'
  const fitLabel = cover ? 'Вписать изображение целиком' : 'Заполнить окно – края изображения обрежутся'
  return (
    <>
      {hasOwnSound(source) && (
        <span className="media-viewer-volume" role="group" aria-label="Звук просмотра у меня">
          <IconButton
            icon={sound.muted ? 'speaker-off' : 'speaker'}
            label={sound.muted ? 'Включить звук просмотра у меня' : 'Выключить звук просмотра у меня'}
            aria-pressed={sound.muted}
            disabled={!video}
            onClick={() => toggleMediaMute(video, source.viewerAudio)}
          />
          <ViewerVolume {...viewing} />
        </span>
      )}
      <button
        type="button"
        className="ui-icon-button"
        title={fitLabel}
        aria-label={fitLabel}
        aria-pressed={cover}
        disabled={!video}
        onClick={() => flipMediaFit(video)}
      >
        <svg viewBox="0 0 24 24" width={20} height={20} fill="none" stroke="currentColor" strokeWidth={1.7} aria-hidden>
          <rect x="3" y="5" width="18" height="14" rx="2" />
          {cover ? <path d="M3 9h18M3 15h18" /> : <rect x="7" y="8.5" width="10" height="7" />}
        </svg>
      </button>
    </>
  )
}
