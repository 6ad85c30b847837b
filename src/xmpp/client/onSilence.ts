/*
 * An answer stands behind all that the server said before it: on a slow line, behind minutes of missed texts. Whoever
 * gave up then, or took the line for dead, would start all of them anew, for ever. So only silence ends a wait.
 */

/** When something last came over a connection. */
const heardAt = new WeakMap<object, number>()

export const noteHeardFrom = (client: object): void => void heardAt.set(client, performance.now())

/** A phone that has used up its month's data gets 64 kbit/s, where a long text takes that long. */
const QUIET_MS = 10_000

/**
 * Calls back after that time, but not while something still comes: then `ask` puts a question whose answer stands behind
 * the awaited one, which is lost once that is there. The returned function calls it off.
 */
export function onSilence(
  client: object,
  patience: number,
  giveUp: () => void,
  ask: () => Promise<unknown>,
): () => void {
  let isOver = false
  const stop = () => {
    isOver = true
    clearTimeout(timer)
  }
  const end = () => {
    if (isOver) return
    stop()
    giveUp()
  }
  const look = (isFirst = false) => {
    const quiet = performance.now() - (heardAt.get(client) ?? -Infinity)
    if (quiet >= QUIET_MS) return end()
    timer = setTimeout(look, QUIET_MS - quiet)
    if (isFirst) ask().then(end, end)
  }
  let timer = setTimeout(look, patience, true)
  return stop
}
