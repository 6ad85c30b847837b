/** Where an item belongs in a sorted list, after its equals. Asks for the end first: most items are the newest. */
export function sortedIndex<T>(list: readonly T[], item: T, compare: (a: T, b: T) => number): number {
  let low = 0
  let high = list.length
  if (high && compare(list[high - 1]!, item) <= 0) return high
  while (low < high) {
    const middle = (low + high) >> 1
    if (compare(list[middle]!, item) <= 0) low = middle + 1
    else high = middle
  }
  return low
}
