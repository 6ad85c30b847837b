/** One notch of a mouse wheel. A trackpad sends many small steps instead. */
const NOTCH = 100
const WHEEL_PAUSE_MS = 200

/** A wheel listener that zooms once for each notch, and at the first movement of a gesture: 1 nearer, -1 farther. */
export function wheelSteps(zoom: (steps: number, event: WheelEvent) => void) {
  let last = -Infinity
  let sum = 0
  return (event: WheelEvent) => {
    event.preventDefault()
    const way = Math.sign(event.deltaY)
    const begins = event.timeStamp - last > WHEEL_PAUSE_MS || way !== Math.sign(sum || way)
    last = event.timeStamp
    sum = begins ? way * NOTCH : sum + event.deltaY
    if (Math.abs(sum) < NOTCH) return
    sum = 0
    zoom(-way, event)
  }
}
