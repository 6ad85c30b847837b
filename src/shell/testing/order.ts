/**
 * Everybody who has two of these has them in the same order. `lists` tells who has which, by their ids. Those that may
 * cross were sent at the same moment.
 */
export function disorder(
  lists: ReadonlyMap<string, readonly string[]>,
  tell: (id: string) => string,
  mayCross: (one: string, other: string) => boolean = () => false,
): string[] {
  const [longest] = [...lists].toSorted(([, one], [, other]) => other.length - one.length)
  const places = new Map(longest?.[1].map((id, place) => [id, place]))
  return [...lists].flatMap(([who, ids]) => {
    const common = ids.filter((id) => places.has(id))
    const at = common.findIndex((id, n) => {
      const before = common[n - 1]
      return before !== undefined && places.get(id)! < places.get(before)! && !mayCross(id, before)
    })
    if (at < 0) return []
    return [`${who}: ${tell(common[at]!)} stands below ${tell(common[at - 1]!)}, unlike on ${longest![0]}`]
  })
}
