import { type PointerEvent, useEffect, useRef, useState } from 'react'
import { detectPlatform } from '@/core/platform/detect'
import { Slider } from '@/look/controls/Slider'
import type { NoteCamera } from '@/media/recorder/noteCamera'
import { stageGestures } from '@/media/recorder/stageGestures'

const point = ({ pointerId: id, clientX: x, clientY: y }: PointerEvent) => ({ id, x, y })

interface NoteStageProps {
  camera: NoteCamera
  onFlip: () => void
  error?: string
}

/** The picture as the note will show it, with what the camera has to say over it. */
export function NoteStage({ camera, onFlip, error }: NoteStageProps) {
  const { phase, picture, mirrored, zoom, zooming } = camera.store()
  const preview = useRef<HTMLVideoElement>(null)
  const [gestures] = useState(() =>
    stageGestures({ range: () => camera.store.getState().zoom, set: camera.setCameraZoom }),
  )

  useEffect(() => {
    const video = preview.current
    if (!video) return
    video.srcObject = picture ?? null
    if (picture) void video.play().catch(() => {})
    return () => {
      video.srcObject = null
    }
  }, [picture])

  function lift(finger: number): void {
    const side = gestures.up(finger)
    if (side === 'left') onFlip()
    else if (side === 'right') camera.toggleMirror()
  }

  return (
    <div
      className="recorder-stage"
      onPointerDown={(event) => {
        event.currentTarget.setPointerCapture(event.pointerId)
        gestures.down(point(event))
      }}
      onPointerMove={(event) => gestures.move(point(event))}
      onPointerUp={(event) => lift(event.pointerId)}
      onPointerCancel={(event) => gestures.cancel(event.pointerId)}
    >
      <div className="recorder-mask">
        <video ref={preview} className={mirrored ? 'recorder-mirrored' : undefined} muted playsInline autoPlay />
      </div>
      {(phase === 'opening' || phase === 'switching') && <span className="recorder-hint">Камера…</span>}
      {zoom && zooming && <span className="recorder-hint recorder-zoom">{zoom.value.toFixed(1)}x</span>}
      {zoom && detectPlatform() !== 'desktop' && (
        <div className="recorder-slider" onPointerDown={(event) => event.stopPropagation()}>
          <Slider label="Приближение" {...zoom} onChange={camera.setCameraZoom} />
        </div>
      )}
      {error && (
        <p className={`recorder-error${picture ? ' recorder-error-low' : ''}`} role="alert">
          {error}
        </p>
      )}
    </div>
  )
}
