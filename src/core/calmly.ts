const PAUSE_MS = 1000

/** Does it at once when asked; what is asked for within the next second is done together at its end. */
export function calmly(act: () => void): () => void {
  let pausing = false
  let asked = false
  const run = () => {
    asked = false
    pausing = true
    setTimeout(() => {
      pausing = false
      if (asked) run()
    }, PAUSE_MS)
    act()
  }
  return () => {
    asked = true
    if (!pausing) run()
  }
}
