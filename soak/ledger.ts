import type { Row } from './readRows'
import type { Witness } from './witness'

/** A text that somebody wrote, and the program took. */
export interface Written {
  /** The device that wrote it. */
  writer: string
  text: string
  /** Milliseconds. */
  at: number
  /** Written to everybody in the room, not to one person. */
  inRoom: boolean
  /** Failed and sent again by hand, or a file, which takes its time: it may stand anywhere. */
  again?: boolean
  /** Known from the start only for profanity's texts, and for files; for others once they are changed. */
  id?: string
  /** Its writer deleted it for everybody. */
  deleted?: boolean
}

export const KINDS = ['out of order', 'wrong claims', 'lost', 'twice', 'unreadable', 'not deleted'] as const

export interface Finding {
  kind: (typeof KINDS)[number]
  reader: string
  text: string
  /** The message's id, to find it in the logs. */
  id?: string
}

/** How many of which kind at whom. */
export function outline(findings: readonly Finding[]): string {
  const counts = new Map<string, number>()
  for (const { kind, reader } of findings) {
    const what = `${kind} at ${reader}`
    counts.set(what, (counts.get(what) ?? 0) + 1)
  }
  return [...counts].map(([what, count]) => `${what} ${count}`).join(', ')
}

/** Texts of one writer that came closer than this may stand in any order: the archive knows whole seconds only. */
const FREE_ORDER_MS = 1000
/** Of two people, while what they write is on its way to each other. */
const FREE_AMONG_ALL_MS = 2000
const ON_SERVER = 'На сервере'
const READ = 'Прочитано'

/** What somebody shows of a chat. */
export interface Reading {
  reader: string
  rows: readonly Row[]
  /** Whether it has to hold this text. Any other it may hold, readable or not, but not twice. */
  owes: (text: Written) => boolean
}

const EDITED = '-e'
export const edited = (text: string): string => text + EDITED
/** What a text said before all edits: other programs go on showing that, or one of those between. */
export const unedited = (text: string): string => text.split(EDITED, 1)[0]!

export const isFile = ({ text }: Pick<Written, 'text'>): boolean => text.startsWith('file ')

/** The texts with their ids, as far as anybody shows them. */
export function withIds(written: readonly Written[], rows: readonly Row[]): Written[] {
  const ids = new Map(rows.map(({ text, id }) => [text, id]))
  return written.map((each) => ({ ...each, id: each.id ?? ids.get(each.text) }))
}

/** Own bubbles that say more than the server knows. */
export const overclaims = (reader: string, rows: readonly Row[], server: Pick<Witness, 'has' | 'wasRead'>): Finding[] =>
  rows
    .filter(({ id, state }) => (state === ON_SERVER && !server.has(id)) || (state === READ && !server.wasRead(id)))
    .map(({ id, text, state }) => ({ kind: 'wrong claims', reader, text: `${text}: ${state}`, id }))

/** Texts that stand twice in these rows. A reload may heal that before the end, but the person has seen it. */
export const repeats = (reader: string, rows: readonly Row[], isText: (text: string) => boolean): Finding[] =>
  rows
    .filter(({ text }, place) => isText(text) && rows.findIndex((row) => row.text === text) < place)
    .map(({ id, text }) => ({ kind: 'twice', reader, text: `${text}, along the way`, id }))

/** A deletion or an edit from before a device's time. There, it is as locked as the texts of that time. */
export const isEarlierChange = ({ id }: Row, server: Pick<Witness, 'tookAt'>, since: number): boolean =>
  /^(ed|rt)/.test(id) && (server.tookAt(id) ?? Infinity) < since

/** Texts that stand below what the server took later: other devices show them above it. */
export function misplaced(reader: string, rows: readonly Row[], server: Pick<Witness, 'tookAt'>): Finding[] {
  let latest = -Infinity
  return rows.flatMap(({ id, text }) => {
    const at = server.tookAt(id) ?? Infinity
    if (at <= latest - FREE_AMONG_ALL_MS) return [{ kind: 'out of order', reader, text: `${text}, by the server`, id }]
    if (at < Infinity) latest = Math.max(latest, at)
    return []
  })
}

/** Holds what somebody shows of one chat in the end against what was written there. */
export function compare(written: readonly Written[], { reader, rows, owes }: Reading): Finding[] {
  const findings: Finding[] = []
  const find = (kind: Finding['kind'], text: string, id?: string) => findings.push({ kind, reader, text, id })
  const byText = new Map(written.map((each) => [each.text, each]))
  const byId = new Map(written.map((each) => [each.id, each]))
  const places = new Map<Written, number>()
  const shown = new Set<Written>()

  for (const [place, row] of rows.entries()) {
    const readable = byText.get(row.text)
    const meant = readable ?? byId.get(row.id)
    if (readable?.deleted) find('not deleted', readable.text, row.id)
    if (meant && shown.has(meant)) find('twice', meant.text, row.id)
    else if (readable) places.set(readable, place)
    else if (!meant || owes(meant)) find('unreadable', `${meant?.text ?? '?'} as "${row.text}"`, row.id)
    if (meant) shown.add(meant)
    // By now every text is out: a bubble that still waits is as wrong as one that says too much.
    if (readable && owes(readable) && row.mine && row.state !== ON_SERVER && row.state !== READ)
      find('wrong claims', `${row.text}: ${row.state}`, row.id)
  }
  for (const each of written) if (owes(each) && !shown.has(each)) find('lost', each.text, each.id)

  for (const writer of new Set(written.map((each) => each.writer))) {
    const inOrder = written
      .filter((each) => each.writer === writer && !each.again && places.has(each))
      .toSorted((a, b) => a.at - b.at)
    let earlier = 0
    let lowest = -1
    for (const each of inOrder) {
      for (; inOrder[earlier]!.at <= each.at - FREE_ORDER_MS; earlier++)
        lowest = Math.max(lowest, places.get(inOrder[earlier]!)!)
      if (places.get(each)! < lowest) find('out of order', `${each.text} before ${rows[lowest]!.text}`, each.id)
    }
  }
  return findings
}
