import { nameFinder } from '@/core/nameFinder'

export interface NamedContact {
  /** Bare. */
  jid: string
  name: string
}

/** Whose name and address together hold every word of the query; of the allowed ones, where they are given. */
export function filterContactsByQuery<P extends NamedContact>(
  people: readonly P[],
  query: string,
  allowed?: ReadonlySet<string> | null,
): P[] {
  const words = query.normalize('NFKC').split(/\s+/).filter(Boolean).map(nameFinder)
  return people.filter((person) => {
    if (allowed && !allowed.has(person.jid)) return false
    if (words.length === 0) return true
    const text = `${person.name} ${person.jid}`.normalize('NFKC')
    return words.every((isFound) => isFound(text))
  })
}
