/** Does the work for each, in their order and only so many at a time. Rejects with the first failure. */
export async function fewAtOnce<T>(items: Iterable<T>, most: number, work: (item: T) => Promise<unknown>) {
  const waiting = [...items].values()
  const oneByOne = async () => {
    for (const item of waiting) await work(item)
  }
  await Promise.all(Array.from({ length: most }, oneByOne))
}
