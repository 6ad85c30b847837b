/** Runs tasks one at a time, in the order in which they came. */
export function taskQueue(): <T>(task: () => Promise<T>) => Promise<T> {
  let tail: Promise<unknown> = Promise.resolve()
  return (task) => {
    const result = tail.then(task)
    tail = result.catch(() => {}) // a failure belongs to its caller, not to the next task
    return result
  }
}
