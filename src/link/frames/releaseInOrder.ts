/** Work runs side by side, but its results come out in the order in which it began. */
export function releaseInOrder(): <T>(work: Promise<T>) => Promise<T> {
  let last: Promise<unknown> = Promise.resolve()
  return (work) => {
    work.catch(() => {}) // it may fail before its turn, when nobody listens yet
    const released = last.then(() => work)
    last = released.catch(() => {})
    return released
  }
}
