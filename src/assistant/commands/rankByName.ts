import { foldRussian } from '@/assistant/commands/foldRussian'

export const MOST_MATCHES = 5

/** The best matches: equal names, then those that begin with the query, then those that contain it. */
export function rankByName<T extends { name: string }>(rows: readonly T[], query: string): T[] {
  const wanted = foldRussian(query.trim())
  if (!wanted) return []
  const rank = (name: string) => (name === wanted ? 3 : name.startsWith(wanted) ? 2 : name.includes(wanted) ? 1 : 0)
  return rows
    .map((row) => ({ row, rank: rank(foldRussian(row.name)) }))
    .filter((match) => match.rank > 0)
    .toSorted((a, b) => b.rank - a.rank)
    .slice(0, MOST_MATCHES)
    .map(({ row }) => row)
}
