import { type PointerEvent, useRef, useState } from 'react'

interface View {
  /** From 1 to 5. */
  scale: number
  /** Away from the middle, in pixels. */
  x: number
  y: number
}

interface Point {
  x: number
  y: number
}

const WHOLE: View = { scale: 1, x: 0, y: 0 }
const MAX_SCALE = 5
const NOTCH = 1.15
/** Less is a shaky tap. */
const MOVED_PX = 4
/** A finger that goes so far aside wants the next picture. */
const SWIPE_PX = 50

const distance = ([a, b]: Point[]) => (a && b ? Math.hypot(a.x - b.x, a.y - b.y) : 0)

/** What is in the middle stays there. Steps in and as many out may miss 1 by a rounding error. */
function scaled(view: View, wanted: number): View {
  if (wanted < 1.001) return WHOLE
  const scale = Math.min(MAX_SCALE, wanted)
  return { scale, x: (view.x * scale) / view.scale, y: (view.y * scale) / view.scale }
}

/** Zooming by wheel, pinch and double tap, and moving what is zoomed. */
export function useZoom() {
  const [view, setView] = useState(WHOLE)
  const pointers = useRef(new Map<number, Point>())
  /** Where the running pinch or move began. */
  const start = useRef({ view: WHOLE, distance: 0, at: { x: 0, y: 0 } })
  const moved = useRef(false)

  const zoomTo = (scale: number) => setView((before) => scaled(before, scale))

  /** With every finger more or less the gesture begins anew, or the picture would jump. */
  function begin(now: View) {
    const points = [...pointers.current.values()]
    start.current = { view: now, distance: distance(points), at: points[0] ?? { x: 0, y: 0 } }
  }

  return {
    view,
    hasMoved: () => moved.current,
    reset: () => setView(WHOLE),
    toggle: () => zoomTo(view.scale > 1 ? 1 : 2),
    notch: (steps: number) => setView((before) => scaled(before, before.scale * NOTCH ** steps)),

    down: (event: PointerEvent) => {
      if (pointers.current.size === 0) moved.current = false
      pointers.current.set(event.pointerId, { x: event.clientX, y: event.clientY })
      begin(view)
    },
    move: (event: PointerEvent) => {
      const { current } = pointers
      if (event.buttons === 0) current.delete(event.pointerId) // let go outside the window
      if (!current.has(event.pointerId)) return
      current.set(event.pointerId, { x: event.clientX, y: event.clientY })
      const from = start.current
      if (current.size === 2 && from.distance > 0) {
        moved.current = true
        zoomTo((from.view.scale * distance([...current.values()])) / from.distance)
      } else if (current.size === 1 && view.scale > 1) {
        const [x, y] = [event.clientX - from.at.x, event.clientY - from.at.y]
        if (Math.hypot(x, y) > MOVED_PX) moved.current = true
        setView((before) => (before.scale > 1 ? { ...before, x: from.view.x + x, y: from.view.y + y } : before))
      }
    },
    /** Asked before `up`: whether a finger pushed the whole picture aside, and which one it wants, the next or the last. */
    swipe: ({ pointerId, pointerType, clientX, clientY }: PointerEvent): 1 | -1 | undefined => {
      const { at } = start.current
      const [x, y] = [clientX - at.x, clientY - at.y]
      const isWhole = view.scale === 1 && !moved.current && pointers.current.has(pointerId)
      if (!isWhole || pointerType === 'mouse' || Math.abs(x) < Math.max(SWIPE_PX, 2 * Math.abs(y))) return undefined
      return x < 0 ? 1 : -1
    },
    /** True for the end of a tap. */
    up: (event: PointerEvent): boolean => {
      const known = pointers.current.delete(event.pointerId)
      begin(view)
      return known && !moved.current && pointers.current.size === 0
    },
  }
}
