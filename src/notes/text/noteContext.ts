import type { Note } from '@/notes/store/vaultFormat'
import { factsOf } from '@/notes/text/noteFacts'
import type { OutlineEntry } from '@/notes/text/outline'
import { byUnits } from '@/notes/text/tags'
import { buildTitleIndex, type Resolution, resolveNoteTarget } from '@/notes/text/titleIndex'
import { linkKey } from '@/notes/text/wikiLinks'

export const titleOf = ({ title }: Pick<Note, 'title'>): string => title || 'без названия'

const changeTime = ({ updated }: Note) => (Number.isFinite(updated) ? updated : 0)

/** The newest first. */
export const noteOrder = (a: Note, b: Note): number =>
  changeTime(b) - changeTime(a) || byUnits(factsOf(a).titleKey, factsOf(b).titleKey) || byUnits(a.id, b.id)

export interface LinkGraphEntry {
  id: string
  title: string
  /** The notes that its links lead to, each once. */
  links: readonly string[]
  /** Targets that lead nowhere, and those that several notes answer to. */
  missing: readonly string[]
  ambiguous: readonly string[]
}

const graphs = new WeakMap<readonly Note[], LinkGraphEntry[]>()

export function buildLinkGraph(notes: readonly Note[]): LinkGraphEntry[] {
  const known = graphs.get(notes)
  if (known) return known
  const index = buildTitleIndex(notes)
  const graph = notes.map((note) => {
    const links = new Set<string>()
    const missing = new Map<string, string>()
    const ambiguous = new Map<string, string>()
    for (const { target } of factsOf(note).links) {
      const resolution = resolveNoteTarget(index, target)
      if (resolution.kind === 'resolved') links.add(resolution.id)
      else (resolution.kind === 'missing' ? missing : ambiguous).set(linkKey(target), target)
    }
    return {
      id: note.id,
      title: titleOf(note),
      links: [...links],
      missing: [...missing.values()],
      ambiguous: [...ambiguous.values()],
    }
  })
  graphs.set(notes, graph)
  return graph
}

/** Who links to whom, turned round. */
const backlinkIndexes = new WeakMap<readonly Note[], Map<string, Note[]>>()

function backlinksOf(notes: readonly Note[], id: string): Note[] {
  let index = backlinkIndexes.get(notes)
  if (!index) {
    index = new Map<string, Note[]>()
    for (const [at, { links }] of buildLinkGraph(notes).entries())
      for (const target of links) {
        const sources = index.get(target)
        if (sources) sources.push(notes[at]!)
        else index.set(target, [notes[at]!])
      }
    backlinkIndexes.set(notes, index)
  }
  return (index.get(id) ?? []).filter((note) => note.id !== id)
}

interface NoteContext {
  outgoing: readonly { target: string; resolution: Resolution }[]
  backlinks: readonly { id: string; title: string }[]
  outline: readonly OutlineEntry[]
}

/** What stands around a note. */
export function noteContext(notes: readonly Note[], id: string): NoteContext {
  const note = notes.find((other) => other.id === id)
  if (!note) return { outgoing: [], backlinks: [], outline: [] }
  const index = buildTitleIndex(notes)
  const targets = new Map<string, string>()
  for (const { target } of factsOf(note).links) {
    const key = linkKey(target)
    if (!targets.has(key)) targets.set(key, target)
  }
  return {
    outgoing: [...targets.values()].map((target) => ({ target, resolution: resolveNoteTarget(index, target) })),
    backlinks: backlinksOf(notes, id)
      .toSorted(noteOrder)
      .map(({ id: source, title }) => ({ id: source, title })),
    outline: factsOf(note).outline,
  }
}
