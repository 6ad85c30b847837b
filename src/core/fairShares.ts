/**
 * At most so many items of a list, oldest first. Whoever has most of them loses his oldest, so that nobody pushes out
 * what came from others.
 */
export function withinShares<T>(items: readonly T[], kept: number, ownerOf: (item: T) => string): T[] {
  const counts = new Map<string, number>()
  const count = (item: T) => counts.get(ownerOf(item)) ?? 0
  for (const item of items) counts.set(ownerOf(item), count(item) + 1)
  const left = [...items]
  while (left.length > kept) {
    const most = Math.max(...counts.values())
    const [dropped] = left.splice(
      left.findIndex((item) => count(item) === most),
      1,
    )
    counts.set(ownerOf(dropped!), most - 1)
  }
  return left
}
