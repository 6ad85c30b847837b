interface RequestGeneration {
  /** Starts the next request. The answer tells whether it is still the wanted one. */
  begin: () => () => boolean
  /** Nobody waits for the current one any more. */
  retire: () => void
}

/** Only the latest of several requests counts. */
export function requestGeneration(): RequestGeneration {
  let current = {}
  return {
    begin() {
      const mine = (current = {})
      return () => current === mine
    },
    retire() {
      current = {}
    },
  }
}

/** A device that was opened for a request which nobody waits for is closed at once. */
export function keepStreamIfCurrent(stream: MediaStream, isCurrent: () => boolean): boolean {
  if (isCurrent()) return true
  for (const track of stream.getTracks()) track.stop()
  return false
}
