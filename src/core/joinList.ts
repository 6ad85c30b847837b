/** A list that features join from above: whoever knows it asks or tells all of them, and names none. */
export function joinList<T>() {
  let members: readonly T[] = []
  return {
    /** The answer leaves again. */
    join(member: T): () => void {
      members = [...members, member]
      return () => void (members = members.filter((other) => other !== member))
    },
    [Symbol.iterator]: () => members[Symbol.iterator](),
  }
}
