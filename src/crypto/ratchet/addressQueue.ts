const tails = new Map<string, Promise<unknown>>()

/** Runs the jobs of one device address one after another. A job must not queue another one for its address and wait. */
export function runSerialForAddress<T>(address: string, job: () => Promise<T>): Promise<T> {
  const result = (tails.get(address) ?? Promise.resolve()).then(job)
  const tail = result
    .catch(() => {}) // a failure belongs to its caller, not to the next job
    .then(() => {
      if (tails.get(address) === tail) tails.delete(address)
    })
  tails.set(address, tail)
  return result
}
