import { type MouseEvent, type RefObject, useLayoutEffect, useRef, useState } from 'react'
import { type Box, fitContentRect, normalizedPoint } from '@/domvara/signs/pictureGeometry'
import type { PointerMark } from '@/domvara/state/records'

interface PointerLayerProps {
  video: RefObject<HTMLVideoElement | null>
  marks: readonly PointerMark[]
  active: boolean
  /** Both ways from 0 to 1 of the picture. */
  onPoint: (x: number, y: number) => void
}

const pictureIn = (box: Box, video: HTMLVideoElement | null) =>
  fitContentRect(box, video?.videoWidth ?? 0, video?.videoHeight ?? 0)

/** Where people point at a shown screen. The black edges beside the picture belong to nobody. */
export function PointerLayer({ video, marks, active, onPoint }: PointerLayerProps) {
  const layer = useRef<HTMLDivElement>(null)
  const [picture, setPicture] = useState<Box>()
  useLayoutEffect(() => {
    const [element, film] = [layer.current, video.current]
    if (!element) return undefined
    const measure = () =>
      setPicture(pictureIn({ left: 0, top: 0, width: element.clientWidth, height: element.clientHeight }, film))
    measure()
    const observer = typeof ResizeObserver === 'undefined' ? undefined : new ResizeObserver(measure)
    observer?.observe(element)
    film?.addEventListener('resize', measure)
    film?.addEventListener('loadedmetadata', measure)
    return () => {
      observer?.disconnect()
      film?.removeEventListener('resize', measure)
      film?.removeEventListener('loadedmetadata', measure)
    }
  }, [video])
  const point = (event: MouseEvent) => {
    const box = event.currentTarget.getBoundingClientRect()
    const place = normalizedPoint(pictureIn(box, video.current), event.clientX, event.clientY)
    if (place) onPoint(place.x, place.y)
  }
  return (
    <div
      ref={layer}
      className={active ? 'household-pointers household-pointing' : 'household-pointers'}
      aria-label={active ? 'Указка: нажмите на картинку, чтобы показать место' : undefined}
      role={active ? 'application' : undefined}
      onClick={active ? point : undefined}
    >
      {picture &&
        marks.map(({ id, x, y, name }) => (
          <span
            key={id}
            className="household-pointer"
            style={{ left: picture.left + x * picture.width, top: picture.top + y * picture.height }}
          >
            <i />
            <small>{name}</small>
          </span>
        ))}
    </div>
  )
}
