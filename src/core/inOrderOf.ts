/**
 * What is shown keeps its order, and new things come last: above the others, one would come under a press meant for
 * them.
 */
export function inOrderOf<T>(shown: readonly T[] = [], now: readonly T[], key: keyof T): T[] {
  const places = new Map(shown.map((item, place) => [item[key], place]))
  const placeOf = (item: T) => places.get(item[key]) ?? shown.length
  return now.toSorted((a, b) => placeOf(a) - placeOf(b))
}
