import type { Note } from '@/notes/store/vaultFormat'
import { noteOrder } from '@/notes/text/noteContext'
import { factsOf, searchFold } from '@/notes/text/noteFacts'
import { noteSnippet } from '@/notes/text/noteSnippet'
import { byUnits, TAG_PATTERN } from '@/notes/text/tags'

interface NoteQuery {
  terms: readonly string[]
  tags: readonly string[]
  error?: string
}

const UNKNOWN_FILTER = /^(?:tag|path|file|folder|title|body|content|regex|line|section):/

function parseNoteQuery(query: string): NoteQuery {
  const refuse = (error: string): NoteQuery => ({ terms: [], tags: [], error })
  const terms = new Set<string>()
  const tags = new Set<string>()
  for (const word of searchFold(query).split(/\s+/)) {
    if (!word) continue
    if (word.startsWith('#')) {
      const tag = word.slice(1)
      if (!TAG_PATTERN.test(tag)) return refuse('Неверный тег – проверьте текст после #')
      tags.add(tag)
    } else if (UNKNOWN_FILTER.test(word)) return refuse('Фильтр не поддерживается – используйте #тег')
    else terms.add(word)
  }
  return { terms: [...terms], tags: [...tags] }
}

/** Its tags and snippet are made when they are read: a list shows few of its rows. */
export class NoteHit {
  readonly id: string
  readonly title: string
  readonly folder: string | undefined
  readonly score: number
  private readonly note: Note
  private readonly terms: readonly string[]

  constructor(note: Note, terms: readonly string[], score: number) {
    this.id = note.id
    this.title = note.title
    this.folder = note.folder
    this.score = score
    this.note = note
    this.terms = terms
  }

  get snippet(): string {
    return this.terms.length > 0 ? noteSnippet(this.note.body, this.terms) : factsOf(this.note).snippet
  }
  get tags(): readonly string[] {
    return factsOf(this.note).tags
  }
}

/** 0: the term isn't there. */
function termScore(title: string, note: Note, term: string): number {
  if (title === term) return 100
  if (title.startsWith(term)) return 70
  if (title.includes(term)) return 50
  return factsOf(note).foldedBody.includes(term) ? 10 : 0
}

function scoreOf(note: Note, { terms, tags }: NoteQuery): number | undefined {
  const facts = factsOf(note)
  if (!tags.every((tag) => facts.tags.includes(tag))) return undefined
  let score = 0
  for (const term of terms) {
    const own = termScore(facts.foldedTitle, note, term)
    if (own === 0) return undefined
    score += own
  }
  return score
}

/** What every word and tag of the query is found in, the best first; everything, the newest first, without any. */
export function searchNotes(notes: readonly Note[], text: string): { hits: NoteHit[]; error?: string } {
  const query = parseNoteQuery(text)
  if (query.error) return { hits: [], error: query.error }
  const found: { note: Note; score: number }[] = []
  for (const note of notes) {
    const score = scoreOf(note, query)
    if (score !== undefined) found.push({ note, score })
  }
  found.sort((a, b) => b.score - a.score || noteOrder(a.note, b.note))
  return { hits: found.map(({ note, score }) => new NoteHit(note, query.terms, score)) }
}

interface TagCount {
  tag: string
  count: number
}

/** The most used first. */
export function tagCounts(notes: readonly Note[]): TagCount[] {
  const counts = new Map<string, number>()
  for (const note of notes) for (const tag of factsOf(note).tags) counts.set(tag, (counts.get(tag) ?? 0) + 1)
  return [...counts]
    .map(([tag, count]) => ({ tag, count }))
    .toSorted((a, b) => b.count - a.count || byUnits(a.tag, b.tag))
}
