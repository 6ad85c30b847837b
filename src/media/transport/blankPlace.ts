import type { Bytes } from '@/core/bytes'

/*
 * Films, and the photos of some phones, consist of boxes that point at each other: none may move. So the place where
 * they were taken is blanked where it stands.
 */

const GPS_POINTER = 0x88_25
/** Of entries, tables and boxes: who writes more wants to keep the program busy, or films for hours. */
const MOST = 1000
/** Bytes of one value, by its type. */
const VALUE_BYTES = [0, 1, 1, 2, 4, 8, 1, 1, 2, 4, 8, 4, 8]

/** The camera's table that begins at `start`: little-endian after "II", big-endian after "MM". */
function blankTable(bytes: Bytes, start: number, little: boolean): void {
  const view = new DataView(bytes.buffer, start)
  /** Where the entries of a list stand. */
  const entriesAt = (list: number) =>
    Array.from({ length: Math.min(MOST, view.getUint16(list, little)) }, (_, place) => list + 2 + place * 12)
  const pointer = entriesAt(view.getUint32(4, little)).find((entry) => view.getUint16(entry, little) === GPS_POINTER)
  if (pointer === undefined) return
  const places = view.getUint32(pointer + 8, little)
  for (const entry of entriesAt(places)) {
    const size = (VALUE_BYTES[view.getUint16(entry + 2, little)] ?? 0) * view.getUint32(entry + 4, little)
    const value = start + view.getUint32(entry + 8, little)
    if (size > 4) bytes.fill(0, value, value + size)
    bytes.fill(0, start + entry, start + entry + 12)
  }
  view.setUint16(places, 0)
}

function blankTables(bytes: Bytes): void {
  let found = 0
  for (let at = bytes.indexOf(42); at >= 0 && found < MOST; at = bytes.indexOf(42, at + 1)) {
    const little = bytes[at - 1] === 73 && bytes[at - 2] === 73 && bytes[at + 1] === 0
    const big = bytes[at - 1] === 0 && bytes[at - 2] === 77 && bytes[at - 3] === 77
    if (!little && !big) continue
    found++
    try {
      blankTable(bytes, at - (little ? 2 : 3), little)
    } catch (error) {
      if (!(error instanceof RangeError)) throw error // it only looked like one
    }
  }
}

/** A film has it in words, "+55.7558+037.6173/", or in a box of numbers. */
const WRITTEN_PLACE = /GPS\w{1,40}(?:=["']|>)[^"'<]{1,80}|[+-]\d\d\.\d{2,12}[+-]\d{3}\.\d{2,12}|\0\0[^]{2}loci\0{4}/g
const LONGEST_WORDS = 200
/** Turning bytes into letters takes long: in between, the page does what else it has to. */
const READ_AT_ONCE_BYTES = 1024 * 1024

async function blankWords(bytes: Bytes, box: Blob): Promise<void> {
  for (let from = 0; from < box.size; from += READ_AT_ONCE_BYTES) {
    const part = await box.slice(from, from + READ_AT_ONCE_BYTES + LONGEST_WORDS).arrayBuffer()
    for (const { 0: words, index } of new TextDecoder('latin1').decode(part).matchAll(WRITTEN_PLACE)) {
      const start = from + index
      if (words.startsWith('\0')) bytes.fill(0, start + 12, start + bytes[start + 2]! * 256 + bytes[start + 3]!)
      else
        for (let at = start; at < start + words.length; at++) if (bytes[at]! >= 48 && bytes[at]! <= 57) bytes[at] = 48
    }
  }
}

/** Whatever is larger holds moving pictures alone. */
const LARGEST_READ_BYTES = 32 * 1024 * 1024

async function blankBox(box: Blob): Promise<Blob> {
  if (box.size > LARGEST_READ_BYTES) return box
  const bytes = new Uint8Array(await box.arrayBuffer())
  blankTables(bytes)
  await blankWords(bytes, box)
  return new Blob([bytes])
}

/** The same film or photo without the place where it was taken. */
export async function withBlankPlace(file: Blob): Promise<Blob> {
  const boxes: Blob[] = []
  for (let at = 0, end: number; at < file.size; at = end) {
    const head = new DataView(await file.slice(at, at + 16).arrayBuffer())
    const size = head.byteLength < 16 ? 0 : head.getUint32(0)
    const length = size === 1 ? Number(head.getBigUint64(8)) : size
    end = length < 8 || boxes.length > MOST ? file.size : at + length // the last one may leave its length out
    boxes.push(await blankBox(file.slice(at, end)))
  }
  return new Blob(boxes, { type: file.type })
}
