import { searchForm } from '@/core/searchForm'

export interface NamedContact {
  /** Bare. */
  jid: string
  name: string
}

const normalized = (text: string) => searchForm(text.normalize('NFKC'))

/** Lists are filtered at each key press. */
const searchTexts = new WeakMap<NamedContact, string>()

function searchTextOf(person: NamedContact): string {
  const known = searchTexts.get(person)
  if (known !== undefined) return known
  const text = normalized(`${person.name} ${person.jid}`)
  searchTexts.set(person, text)
  return text
}

/** Whose name and address together hold every word of the query; of the allowed ones, where they are given. */
export function filterContactsByQuery<P extends NamedContact>(
  people: readonly P[],
  query: string,
  allowed?: ReadonlySet<string> | null,
): P[] {
  const words = normalized(query).split(/\s+/).filter(Boolean)
  return people.filter((person) => {
    if (allowed && !allowed.has(person.jid)) return false
    const text = words.length > 0 ? searchTextOf(person) : ''
    return words.every((word) => text.includes(word))
  })
}
