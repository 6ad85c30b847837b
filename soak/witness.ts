import { join } from 'node:path'
import { newLinesOf } from './growingFile'

/** A line of space/modules/mod_witness.lua: a text with its id, or a read mark. */
interface Witnessed {
  id?: string
  displayed?: string
  from: string
  inRoom: boolean
  /** Who was in the room. */
  present: string
  /** Milliseconds. */
  at: number
}

/** What the server itself saw, whatever the programs say. Every answer is that of this very moment. */
export interface Witness {
  has(id: string): boolean
  /** When it took this text for the first time, in milliseconds. */
  tookAt(id: string): number | undefined
  /** Whether the other person has marked this text, or one that came after it, as read. */
  wasRead(id: string): boolean
  /** The ids of the room's texts that reached the server while this person was in it. */
  roomTextsFor(person: string): Set<string>
}

export function openWitness(spaceFolder: string): Witness {
  const newLines = newLinesOf(join(spaceFolder, 'data/witnessed.jsonl'))
  /** By id, with the places of the first and the latest copy: a text whose arrival is in doubt is sent again. */
  const texts = new Map<string, { from: string; at: number; first: number; latest: number }>()
  let place = 0
  const roomTexts: Witnessed[] = []
  /** By writer, the place of the latest text that the other has read. */
  const readUpTo = new Map<string, number>()

  const catchUp = () => {
    for (const line of newLines()) {
      const seen = JSON.parse(line) as Witnessed
      place++
      if (seen.id)
        texts.set(seen.id, { from: seen.from, at: seen.at, first: place, ...texts.get(seen.id), latest: place })
      if (seen.id && seen.inRoom) roomTexts.push(seen)
      const marked = seen.inRoom ? undefined : texts.get(seen.displayed ?? '')
      if (marked && marked.from !== seen.from)
        readUpTo.set(marked.from, Math.max(marked.latest, readUpTo.get(marked.from) ?? -1))
    }
  }

  return {
    has(id) {
      catchUp()
      return texts.has(id)
    },
    tookAt(id) {
      catchUp()
      return texts.get(id)?.at
    },
    wasRead(id) {
      catchUp()
      const text = texts.get(id)
      return text !== undefined && text.first <= (readUpTo.get(text.from) ?? -1)
    },
    roomTextsFor(person) {
      catchUp()
      return new Set(roomTexts.filter(({ present }) => present.split(' ').includes(person)).map(({ id }) => id!))
    },
  }
}
