import type { Offset } from '@/media/map/mapView'
import { wheelSteps } from '@/media/wheelSteps'

/** A finger that trembles less still taps. */
const TAP_PX = 6
/** Fingers that part this much bring the map one step nearer. */
const PINCH = 1.5

interface MapGestures {
  onPan: (way: Offset) => void
  /** `at`: from the middle of the map, as in `onTap`. */
  onZoom: (steps: number, at: Offset) => void
  onTap: (at: Offset) => void
}

const distance = (a: Offset, b: Offset) => Math.hypot(a.x - b.x, a.y - b.y)

/** Turns drags, pinches, taps and the wheel into movements of a map, one a frame at most. */
export function listenToMapGestures(element: HTMLElement, { onPan, onZoom, onTap }: MapGestures): () => void {
  const fingers = new Map<number, Offset>()
  /** Where the first finger came down, until the gesture is more than a tap. */
  let tap: Offset | undefined
  let middle: Offset = { x: 0, y: 0 }
  let span = 0
  let frame = 0

  const offsetOf = ({ clientX, clientY }: MouseEvent): Offset => {
    const { left, top, width, height } = element.getBoundingClientRect()
    return { x: clientX - left - width / 2, y: clientY - top - height / 2 }
  }
  function measure() {
    const [a, b] = [...fingers.values()]
    if (!a) return { middle, span: 0 }
    return b ? { middle: { x: (a.x + b.x) / 2, y: (a.y + b.y) / 2 }, span: distance(a, b) } : { middle: a, span: 0 }
  }
  /** With every finger more or less it begins anew, or the map would jump. */
  const begin = () => void ({ middle, span } = measure())

  function move(): void {
    frame = 0
    const now = measure()
    onPan({ x: now.middle.x - middle.x, y: now.middle.y - middle.y })
    middle = now.middle
    const ratio = span > 0 ? now.span / span : 1
    if (ratio < PINCH && ratio > 1 / PINCH) return
    onZoom(ratio > 1 ? 1 : -1, middle)
    span = now.span
  }

  function onDown(event: PointerEvent): void {
    if (event.button !== 0) return
    const at = offsetOf(event)
    tap = fingers.size === 0 ? at : undefined
    fingers.set(event.pointerId, at)
    begin()
  }
  function onMove(event: PointerEvent): void {
    if (!fingers.has(event.pointerId)) return
    const at = offsetOf(event)
    fingers.set(event.pointerId, at)
    if (tap && distance(tap, at) <= TAP_PX) return
    tap = undefined
    // Not before: a click on somebody would be lost.
    element.setPointerCapture(event.pointerId)
    frame ||= requestAnimationFrame(move)
  }
  function onEnd(event: PointerEvent): void {
    if (!fingers.has(event.pointerId)) return
    if (frame) {
      cancelAnimationFrame(frame)
      move()
    }
    if (tap && event.type === 'pointerup') onTap(tap)
    tap = undefined
    fingers.delete(event.pointerId)
    begin()
  }

  const stop = new AbortController()
  const { signal } = stop
  element.addEventListener('pointerdown', onDown, { signal })
  element.addEventListener('pointermove', onMove, { signal })
  element.addEventListener('pointerup', onEnd, { signal })
  element.addEventListener('pointercancel', onEnd, { signal })
  const onWheel = wheelSteps((steps, event) => onZoom(steps, offsetOf(event)))
  // Not passive: the page behind must not scroll.
  element.addEventListener('wheel', onWheel, { signal, passive: false })
  return () => {
    stop.abort()
    cancelAnimationFrame(frame)
  }
}
