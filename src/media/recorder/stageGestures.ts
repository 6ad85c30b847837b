/*
 * Turns finger positions on the picture into zoom values and a left or right swipe. Each accepted
 * down takes a snapshot of the fingers and the zoom, and later moves are measured against it, so
 * errors of single steps don't add up. Once a direction is settled, it holds until the next
 * accepted down.
 */
import type { ZoomRange } from '@/media/recorder/cameraFeatures'

interface Point {
  id: number
  x: number
  y: number
}

interface Zoom {
  range: () => ZoomRange | undefined
  set: (zoom: number) => void
}

const UNDECIDED_PX = 24
const SWIPE_PX = 60
const WHOLE_RANGE_PX = 220

const distance = ([a, b]: readonly Point[]) => (a && b ? Math.hypot(a.x - b.x, a.y - b.y) : 0)

/** Fingers on the picture: two pinch, one goes up and down to zoom or swipes to a side. */
export function stageGestures(zoom: Zoom) {
  let fingers: Point[] = []
  let start: { fingers: readonly Point[]; zoom: number } = { fingers: [], zoom: 1 }
  let direction: 'sideways' | 'upright' | 'pinch' | undefined

  const begin = () => (start = { fingers, zoom: zoom.range()?.value ?? 1 })

  function travel(): [x: number, y: number] {
    const [from, to] = [start.fingers[0], fingers[0]]
    return from && to ? [to.x - from.x, to.y - from.y] : [0, 0]
  }

  return {
    down({ id, x, y }: Point): void {
      if (fingers.length === 2) return
      fingers = [...fingers, { id, x, y }]
      direction = fingers.length === 2 ? 'pinch' : undefined
      begin()
    },
    move({ id, x, y }: Point): void {
      if (!fingers.some((finger) => finger.id === id)) return
      fingers = fingers.map((finger) => (finger.id === id ? { id, x, y } : finger))
      if (direction === 'pinch') {
        const apart = distance(start.fingers)
        // Fingers 100 px apart at zoom 2 that spread to 150 px give 3. Fingers that started on one
        // spot would divide by zero.
        if (fingers.length === 2 && apart > 0) zoom.set((start.zoom * distance(fingers)) / apart)
        // This also holds after one finger of a pinch has lifted, so the remaining one neither
        // zooms nor swipes.
        return
      }
      const [right, down] = travel()
      if (!direction && Math.hypot(right, down) >= UNDECIDED_PX)
        direction = Math.abs(right) > Math.abs(down) ? 'sideways' : 'upright'
      const range = zoom.range()
      // Zoom follows even before a direction is settled. With a range of 1 to 5 and a start at 2,
      // 110 px upwards gives 2 + 0.5 * 4 = 4.
      if (direction !== 'sideways' && range) zoom.set(start.zoom - (down / WHOLE_RANGE_PX) * (range.max - range.min))
    },
    /** The side that a lifted finger swiped to. */
    up(id: number): 'left' | 'right' | undefined {
      // Measured before the finger is filtered out below, which would leave travel nothing to
      // compare.
      const [right] = travel()
      const swiped = direction === 'sideways' && fingers.some((finger) => finger.id === id)
      fingers = fingers.filter((finger) => finger.id !== id)
      if (!swiped || Math.abs(right) <= SWIPE_PX) return undefined
      return right < 0 ? 'left' : 'right'
    },
    cancel(id: number): void {
      fingers = fingers.filter((finger) => finger.id !== id)
    },
  }
}
