import type { Note } from '@/notes/store/vaultFormat'
import { normalizeNoteFolder } from '@/notes/store/vaultFormat'
import { noteOutline, type OutlineEntry } from '@/notes/text/outline'
import { noteSnippet } from '@/notes/text/noteSnippet'
import { noteTags } from '@/notes/text/tags'
import { linkKey, parseWikiLinks, type WikiLink } from '@/notes/text/wikiLinks'

/** Search ignores case and the form that accents are written in. */
export const searchFold = (text: string): string => text.normalize('NFC').toLowerCase()

/** How a note can be named beside its title; nothing when its title can't stand in a path. */
export function notePath({ title, folder }: Pick<Note, 'title' | 'folder'>): string | undefined {
  const name = title.normalize('NFC').trim()
  if (!name || /[\\/[\]#|]/.test(name) || normalizeNoteFolder(name) !== name) return undefined
  const parent = normalizeNoteFolder(folder ?? '')
  if (parent === undefined || /[[\]#|]/.test(parent)) return undefined
  return parent ? `${parent}/${name}` : name
}

/** What a note's text says, each read when it is first asked for: a key press costs the reading of one note. */
class NoteFacts {
  private readonly note: Note
  private readonly values = new Map<string, unknown>()

  constructor(note: Note) {
    this.note = note
  }

  private once<T>(name: string, read: (note: Note) => T): T {
    if (!this.values.has(name)) this.values.set(name, read(this.note))
    return this.values.get(name) as T
  }

  get links(): readonly WikiLink[] {
    return this.once('links', ({ body }) => parseWikiLinks(body))
  }
  get tags(): readonly string[] {
    return this.once('tags', ({ body }) => noteTags(body))
  }
  get outline(): readonly OutlineEntry[] {
    return this.once('outline', ({ body }) => noteOutline(body))
  }
  get titleKey(): string {
    return this.once('titleKey', ({ title }) => linkKey(title))
  }
  get path(): string | undefined {
    return this.once('path', notePath)
  }
  /** The keys of the links that mean it. */
  get names(): readonly string[] {
    const { titleKey, path } = this
    return this.once('names', () => {
      const names = new Set([titleKey, ...(path ? [linkKey(path), linkKey(`${path}.md`)] : [])])
      names.delete('')
      return [...names]
    })
  }
  get foldedTitle(): string {
    return this.once('foldedTitle', ({ title }) => searchFold(title))
  }
  get foldedBody(): string {
    return this.once('foldedBody', ({ body }) => searchFold(body))
  }
  readForSearch(): unknown[] {
    return [this.foldedTitle, this.foldedBody]
  }
  /** What searches and links ask of every note. */
  readForSearches(): unknown[] {
    return [this.names, this.links, ...this.readForSearch()]
  }
  /** Its beginning. */
  get snippet(): string {
    return this.once('snippet', ({ body }) => noteSnippet(body, []))
  }
}

const facts = new WeakMap<Note, NoteFacts>()

export function factsOf(note: Note): NoteFacts {
  let known = facts.get(note)
  if (!known) facts.set(note, (known = new NoteFacts(note)))
  return known
}
