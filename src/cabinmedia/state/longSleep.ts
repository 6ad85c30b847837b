/** Whose device slept longer doesn't expect to be heard or seen. */
const LONGEST_SLEEP_MS = 300_000
const LOOK_MS = 10_000

/** Tells when the device has slept for long, as long as `isOn`. The answer looks at once. */
export function onLongSleep(isOn: () => boolean, tell: () => void): () => void {
  let awakeAt = Date.now()
  const look = () => {
    const awayMs = Date.now() - awakeAt
    awakeAt = Date.now()
    if (!isOn()) clearInterval(watch)
    else if (awayMs > LONGEST_SLEEP_MS) tell()
  }
  const watch = setInterval(look, LOOK_MS)
  return look
}
