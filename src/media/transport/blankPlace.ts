import type { Bytes } from '@/core/bytes'
import { nextTask } from '@/core/nextTask'

/*
 * Films, raw photos, and the photos of some phones consist of parts that point at each other: none may move. So the place where
 * they were taken is blanked where it stands.
 */

const GPS_POINTER = 0x88_25
/** Of entries, tables and boxes: who writes more wants to keep the program busy, or films for hours. */
const MOST = 1000
/** Bytes of one value, by its type. */
const VALUE_BYTES = [0, 1, 1, 2, 4, 8, 1, 1, 2, 4, 8, 4, 8]

/** The camera's table that begins at `start`: little-endian after "II", big-endian after "MM". */
function blankTable(bytes: Bytes, start: number, little: boolean, mayTake: (size: number) => boolean): void {
  const view = new DataView(bytes.buffer, start)
  /** Where the entries of a list stand. */
  function entriesAt(list: number): number[] {
    const length = Math.min(MOST, view.getUint16(list, little))
    return mayTake(length * 12) ? Array.from({ length }, (_, place) => list + 2 + place * 12) : []
  }
  const pointer = entriesAt(view.getUint32(4, little)).find((entry) => view.getUint16(entry, little) === GPS_POINTER)
  if (pointer === undefined) return
  const places = view.getUint32(pointer + 8, little)
  for (const entry of entriesAt(places)) {
    const size = (VALUE_BYTES[view.getUint16(entry + 2, little)] ?? 0) * view.getUint32(entry + 4, little)
    const value = start + view.getUint32(entry + 8, little)
    if (size > 4 && mayTake(size)) bytes.fill(0, value, value + size)
    bytes.fill(0, start + entry, start + entry + 12)
  }
  view.setUint16(places, 0)
}

function blankTables(bytes: Bytes): void {
  let found = 0
  // Nothing in a camera's tables lies over another part. Where they name the same bytes a million times, whoever passes
  // the file on would wait for hours.
  let left = 2 * bytes.length
  function mayTake(size: number): boolean {
    if (size > left) return false
    left -= size
    return true
  }
  for (let at = bytes.indexOf(42); at >= 0 && found < MOST; at = bytes.indexOf(42, at + 1)) {
    const little = bytes[at - 1] === 73 && bytes[at - 2] === 73 && bytes[at + 1] === 0
    const big = bytes[at - 1] === 0 && bytes[at - 2] === 77 && bytes[at - 3] === 77
    if (!little && !big) continue
    found++
    try {
      blankTable(bytes, at - (little ? 2 : 3), little, mayTake)
    } catch (error) {
      if (!(error instanceof RangeError)) throw error // it only looked like one
    }
  }
}

/**
 * Films have it in words, "+55.7558+037.6173/", or in a box of numbers. Drones and cars write their way along with the
 * pictures: "[latitude: 55.7558]", "GPS(37.6173,55.7558,12)", "$GPRMC,092750,A,5545.3,N,03737.1,E".
 */
const WRITTEN_PLACE = new RegExp(
  [
    /GPS\w{1,40}(?:=["']|>)[^"'<]{1,80}/,
    /[+-]\d\d\.\d{2,12}[+-]\d{3}\.\d{2,12}/,
    /[Ll](?:at|ong?t?)itude\W{1,4}\d{1,3}\.\d+/,
    /(?:GPS|HOME) ?\(-?\d{1,3}\.\d[^)]{1,60}/,
    /\$[A-Z]{2}(?:RMC|GGA|GLL),[^\r\n*\0]{1,90}/,
    /\0\0[^]{2}loci\0{4}/,
  ]
    .map(({ source }) => source)
    .join('|'),
  'g',
)
const LONGEST_WORDS = 200

const isDigit = (byte: number | undefined) => byte !== undefined && byte >= 48 && byte <= 57

/** Answers whether there were any between the two. */
function blankWords(bytes: Bytes, from: number, to: number): boolean {
  const found = [...new TextDecoder('latin1').decode(bytes.subarray(from, to)).matchAll(WRITTEN_PLACE)]
  for (const { 0: words, index } of found) {
    const start = from + index
    if (words.startsWith('\0')) bytes.fill(0, start + 12, start + bytes[start + 2]! * 256 + bytes[start + 3]!)
    else for (let at = start; at < start + words.length; at++) if (isDigit(bytes[at])) bytes[at] = 48
  }
  return found.length > 0
}

/** In between, the page does what else it has to. */
const READ_AT_ONCE_BYTES = 1024 * 1024

/** The same photo, or part of a film, without the place. */
export async function blankWhole(part: Blob): Promise<Blob> {
  const bytes = new Uint8Array(await part.arrayBuffer())
  blankTables(bytes)
  for (let from = 0; from < bytes.length; from += READ_AT_ONCE_BYTES) {
    if (from > 0) await nextTask()
    blankWords(bytes, from, from + READ_AT_ONCE_BYTES + LONGEST_WORDS)
  }
  return new Blob([bytes], { type: part.type })
}

/** Turning all bytes into letters takes too long here, but each of those places has a number with a point in it. */
function blankNumbers(bytes: Bytes): boolean {
  let isFound = false
  let seen = -1
  for (let at = bytes.indexOf(46); at >= 0; at = bytes.indexOf(46, at + 1)) {
    if (at <= seen || !isDigit(bytes[at - 1]) || !isDigit(bytes[at + 1])) continue
    seen = at + LONGEST_WORDS // a file may consist of such numbers
    isFound = blankWords(bytes, Math.max(0, at - LONGEST_WORDS / 2), seen + LONGEST_WORDS / 2) || isFound
  }
  return isFound
}

/** The same for moving pictures of any length: what is written between them goes, and nothing else is looked at. */
export async function blankWritten(film: Blob): Promise<Blob> {
  const parts: Blob[] = []
  for (let from = 0; from < film.size; from += READ_AT_ONCE_BYTES) {
    const start = Math.max(0, from - LONGEST_WORDS)
    const to = from + READ_AT_ONCE_BYTES
    const bytes = new Uint8Array(await film.slice(start, to + LONGEST_WORDS).arrayBuffer())
    parts.push(blankNumbers(bytes) ? new Blob([bytes.subarray(from - start, to - start)]) : film.slice(from, to))
  }
  return new Blob(parts, { type: film.type })
}

/** What a film consists of. */
async function* boxesOf(film: Blob): AsyncGenerator<{ kind: string; box: Blob }> {
  let found = 0
  for (let at = 0, end: number; at < film.size; at = end) {
    const head = new DataView(await film.slice(at, at + 16).arrayBuffer())
    const size = head.byteLength < 8 ? 0 : head.getUint32(0)
    const length = size === 1 && head.byteLength === 16 ? Number(head.getBigUint64(8)) : size
    end = length < 8 || found++ > MOST ? film.size : at + length // the last one may leave its length out
    yield { kind: new TextDecoder('latin1').decode(head.buffer.slice(4, 8)), box: film.slice(at, end) }
  }
}

/** Whatever is larger holds moving pictures. */
const LARGEST_READ_BYTES = 32 * 1024 * 1024

/** The same film or photo without the place where it was taken. */
export async function withBlankPlace(file: Blob): Promise<Blob> {
  const boxes: BlobPart[] = []
  for await (const { kind, box } of boxesOf(file))
    // The seconds around a photo, with the voices.
    if (kind === 'mpvd' && box.size >= 16) boxes.push(box.slice(0, 16), new Uint8Array(box.size - 16))
    else boxes.push(await (box.size > LARGEST_READ_BYTES ? blankWritten(box) : blankWhole(box)))
  return new Blob(boxes, { type: file.type })
}

/**
 * Drones, and cameras on helmets and in cars, may write their way in numbers of their own, which stay. The film's contents
 * name them.
 */
export async function hasOwnNumbers(film: Blob): Promise<boolean> {
  for await (const { kind, box } of boxesOf(film))
    if (kind === 'moov' && box.size <= LARGEST_READ_BYTES)
      return /gpmd|camm|djmd|rtmd|gps /.test(new TextDecoder('latin1').decode(await box.arrayBuffer()))
  return false
}
