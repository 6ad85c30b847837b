import type { ReactNode } from 'react'
import { normalizeSearchQuery } from '@/chat/list/messageSearch'
import { searchForm } from '@/core/searchForm'

/** A text with everything that the query finds in it marked. */
export function highlightMatches(text: string, query: string): ReactNode {
  const wanted = normalizeSearchQuery(query)
  const lower = searchForm(text)
  if (!wanted || lower.length !== text.length) return text // a few letters grow in lower case: places wouldn't match
  const pieces: ReactNode[] = []
  let end = 0
  for (let hit = lower.indexOf(wanted); hit >= 0; hit = lower.indexOf(wanted, end)) {
    pieces.push(text.slice(end, hit), <mark key={hit}>{text.slice(hit, hit + wanted.length)}</mark>)
    end = hit + wanted.length
  }
  return pieces.length ? [...pieces, text.slice(end)] : text
}
