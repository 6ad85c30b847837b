import type { Row } from './readRows'

/** A text that somebody wrote, and the program took. */
export interface Written {
  /** The device that wrote it. */
  writer: string
  text: string
  /** Milliseconds. */
  at: number
  /** Written to everybody in the room, not to one person. */
  inRoom: boolean
  /** Failed, and sent again by hand: it may stand anywhere. */
  again?: boolean
}

type Kind = 'lost' | 'twice' | 'unreadable' | 'out of order' | 'wrong claim'

export interface Finding {
  kind: Kind
  reader: string
  text: string
  /** The message's id, to find it in the logs. */
  id?: string
}

/** Texts of one writer that came closer than this may stand in any order: the archive knows whole seconds only. */
const FREE_ORDER_MS = 1100
const ARRIVED = /^(Прочитано|На сервере)/

/** What a device shows of a chat, and from when on it must have everything. */
interface Reading {
  reader: string
  since: number
  rows: readonly Row[]
}

/**
 * Holds what devices show of one chat against what was written there. A text that one of them can't read is known by
 * its id from the others: a new device never gets the keys of what was written before.
 */
export function compare(written: readonly Written[], readings: readonly Reading[]): Finding[] {
  const texts = new Set(written.map(({ text }) => text))
  const byId = new Map(
    readings.flatMap(({ rows }) => rows.flatMap(({ id, text }) => (texts.has(text) ? [[id, text]] : []))) as [
      string,
      string,
    ][],
  )
  const writtenAt = new Map(written.map(({ text, at }) => [text, at]))
  return readings.flatMap(({ reader, since, rows }) => {
    const isOld = ({ id, text }: Row) => (writtenAt.get(texts.has(text) ? text : (byId.get(id) ?? '')) ?? since) < since
    return check(
      reader,
      written.filter(({ at }) => at >= since),
      rows.filter((row) => !isOld(row)),
    )
  })
}

function check(reader: string, written: readonly Written[], rows: readonly Row[]): Finding[] {
  const findings: Finding[] = []
  const find = (kind: Kind, text: string, id?: string) => findings.push({ kind, reader, text, id })
  const places = new Map<string, number>()
  const known = new Set(written.map(({ text }) => text))
  for (const [place, row] of rows.entries()) {
    if (!known.has(row.text)) find('unreadable', row.text, row.id)
    else if (places.has(row.text)) find('twice', row.text, row.id)
    else places.set(row.text, place)
    if (row.mine && !ARRIVED.test(row.state)) find('wrong claim', `${row.text}: ${row.state}`, row.id)
  }
  for (const { text } of written) if (!places.has(text)) find('lost', text)

  for (const writer of new Set(written.map((each) => each.writer))) {
    const inOrder = written.filter((each) => each.writer === writer && !each.again && places.has(each.text))
    let earlier = 0
    let lowest = -1
    for (const { text, at } of inOrder) {
      for (; inOrder[earlier]!.at < at - FREE_ORDER_MS; earlier++)
        lowest = Math.max(lowest, places.get(inOrder[earlier]!.text)!)
      const place = places.get(text)!
      if (place < lowest) find('out of order', text, rows[place]!.id)
    }
  }
  return findings
}
