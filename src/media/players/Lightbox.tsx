import { type PointerEvent, useEffect, useEffectEvent, useRef } from 'react'
import { Button } from '@/look/controls/Button'
import { IconButton } from '@/look/controls/IconButton'
import { Overlay } from '@/look/overlay/Overlay'
import { useZoom } from '@/media/players/useZoom'
import { wheelSteps } from '@/media/wheelSteps'
import './lightbox.css'

interface LightboxProps {
  src: string
  alt?: string
  /** Shows the next picture or the one before, where there is one. */
  onStep: (by: 1 | -1) => void
  onClose: () => void
}

/** A second tap within this time zooms; only then does a single one close. */
const DOUBLE_TAP_MS = 300

/** A picture over the whole window, to be zoomed and moved. */
export function Lightbox({ src, alt = 'Фото', onStep, onClose }: LightboxProps) {
  const zoom = useZoom()
  const { scale, x, y } = zoom.view
  const lastTap = useRef({ at: -Infinity, mouse: false, second: false })
  const closing = useRef<ReturnType<typeof setTimeout>>(undefined)
  useEffect(() => () => clearTimeout(closing.current), [])

  const stage = useRef<HTMLDivElement>(null)
  const notch = useEffectEvent(zoom.notch)
  useEffect(() => {
    const element = stage.current
    const onWheel = wheelSteps((steps) => notch(steps))
    // Not passive: a pinch on a trackpad would zoom the whole page too.
    element?.addEventListener('wheel', onWheel, { passive: false })
    return () => element?.removeEventListener('wheel', onWheel)
  }, [])

  function toggle() {
    clearTimeout(closing.current)
    zoom.toggle()
  }
  function step(by: 1 | -1) {
    zoom.reset()
    onStep(by)
  }
  function lift(event: PointerEvent) {
    const by = zoom.swipe(event)
    if (!zoom.up(event)) return
    if (by) return step(by)
    const mouse = event.pointerType === 'mouse' // the browser tells its double clicks itself
    const again = !mouse && event.timeStamp - lastTap.current.at < DOUBLE_TAP_MS
    lastTap.current = { at: again ? -Infinity : event.timeStamp, mouse, second: again }
    if (again) toggle()
  }
  function close(onPicture: boolean) {
    if (scale > 1 || zoom.hasMoved() || lastTap.current.second) return
    clearTimeout(closing.current)
    if (onPicture) closing.current = setTimeout(onClose, DOUBLE_TAP_MS)
    else onClose()
  }

  return (
    <Overlay modal onDismiss={onClose} firstFocus={(overlay) => overlay.querySelector<HTMLElement>('[role="dialog"]')}>
      <div
        ref={stage}
        className="lightbox"
        role="dialog"
        aria-modal
        aria-label="Просмотр"
        tabIndex={-1}
        onKeyDown={({ key }) => {
          if (key === 'ArrowRight') step(1)
          if (key === 'ArrowLeft') step(-1)
        }}
        onPointerDown={zoom.down}
        onPointerMove={zoom.move}
        onPointerUp={lift}
        onPointerCancel={zoom.up}
        onDoubleClick={() => lastTap.current.mouse && toggle()}
        onClick={({ target }) => close(target instanceof HTMLImageElement)}
      >
        <img
          src={src}
          alt={alt}
          draggable={false}
          style={{ transform: `translate(${x}px, ${y}px) scale(${scale})` }}
          data-zoomed={scale > 1 || undefined}
        />
        {/* What is pressed here is no press on the picture. */}
        <div
          className="lightbox-controls"
          onPointerDown={(event) => event.stopPropagation()}
          onPointerUp={(event) => event.stopPropagation()}
          onClick={(event) => event.stopPropagation()}
          onDoubleClick={(event) => event.stopPropagation()}
        >
          {scale > 1 && <Button onClick={zoom.reset}>{scale.toFixed(1)}x – сбросить</Button>}
          <IconButton icon="close" label="Закрыть" onClick={onClose} />
        </div>
      </div>
    </Overlay>
  )
}
