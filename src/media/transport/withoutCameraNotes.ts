import type { Bytes } from '@/core/bytes'
import { blankWhole, blankWritten, hasOwnNumbers, withBlankPlace } from '@/media/transport/blankPlace'

/*
 * Cameras write into a picture where and when it was taken, and with what. The picture itself stays byte for byte: only
 * the pieces of the file that hold such notes are left out.
 */

const textAt = (bytes: Bytes, from: number, length: number) =>
  String.fromCharCode(...bytes.subarray(from, from + length))
const viewOf = ({ buffer, byteOffset, byteLength }: Bytes) => new DataView(buffer, byteOffset, byteLength)

/** How the camera was held, as a number from 1 to 8: without it a picture lies on its side. */
function heldAs(notes: Bytes): number {
  const view = viewOf(notes)
  try {
    const little = view.getUint16(0) === 0x4949
    const list = view.getUint32(4, little)
    for (let at = list + 2, left = view.getUint16(list, little); left > 0; left--, at += 12)
      if (view.getUint16(at, little) === 0x0112) return view.getUint16(at + 8, little)
  } catch {
    // They break off: the rest of the file is still good.
  }
  return 1
}

/** A list of notes with that one alone. */
const noteOfHolding = (held: number): Bytes =>
  // prettier-ignore
  new Uint8Array([
    0xff, 0xe1, 0, 34, 0x45, 0x78, 0x69, 0x66, 0, 0, 0x4d, 0x4d, 0, 42, 0, 0, 0, 8,
    0, 1, 0x01, 0x12, 0, 3, 0, 0, 0, 1, 0, held, 0, 0, 0, 0, 0, 0,
  ])

/** Pixels go on until a marker that can't stand among them. Some programs also fill up the room between two pieces. */
function nextMarker(bytes: Bytes, from: number): number {
  for (let at = bytes.indexOf(0xff, from); at >= 0; at = bytes.indexOf(0xff, at + 1)) {
    const next = bytes[at + 1] ?? 0
    if (next !== 0 && next !== 0xff && (next < 0xd0 || next > 0xd7)) return at
  }
  return bytes.length
}

/** In the place of a piece that is left out. */
const NOTHING = new Uint8Array()

function* jpegPieces(bytes: Bytes): Generator<Bytes> {
  const view = viewOf(bytes)
  yield bytes.subarray(0, 2)
  for (let at = nextMarker(bytes, 2), next: number; at < bytes.length; at = next) {
    const marker = bytes[at + 1]!
    // Behind the end some phones add more pictures, or a film, with notes of their own.
    if (marker === 0xd9) return yield bytes.subarray(at, at + 2)
    const end = at + 2 + view.getUint16(at + 2)
    next = nextMarker(bytes, end)
    const piece = bytes.subarray(at, marker === 0xda ? next : end)
    const isNote = marker === 0xfe || (marker > 0xe0 && marker < 0xf0 && marker !== 0xee)
    if (!isNote || textAt(piece, 4, 11) === 'ICC_PROFILE') yield piece
    else yield textAt(piece, 4, 4) === 'Exif' ? noteOfHolding(heldAs(piece.subarray(10))) : NOTHING
  }
}

const PNG_NOTES = ['eXIf', 'tEXt', 'zTXt', 'iTXt', 'tIME']

function* pngPieces(bytes: Bytes): Generator<Bytes> {
  const view = viewOf(bytes)
  yield bytes.subarray(0, 8)
  for (let at = 8, end: number, kind = ''; kind !== 'IEND' && at < bytes.length; at = end) {
    end = at + 12 + view.getUint32(at)
    kind = textAt(bytes, at + 4, 4)
    yield PNG_NOTES.includes(kind) ? NOTHING : bytes.subarray(at, end)
  }
}

/** The file says how long it is, so the notes leave empty pieces of their size. */
function* webpPieces(bytes: Bytes): Generator<Bytes> {
  const view = viewOf(bytes)
  yield bytes.subarray(0, 12)
  for (let at = 12, end: number; at + 8 <= bytes.length; at = end) {
    const size = view.getUint32(at + 4, true)
    end = Math.min(at + 8 + size + (size % 2), bytes.length) // a few bytes can claim to be gigabytes
    const isNote = ['EXIF', 'XMP '].includes(textAt(bytes, at, 4))
    yield bytes.subarray(at, isNote ? at + 8 : end)
    if (isNote) yield new Uint8Array(end - at - 8)
  }
}

const FORMATS: readonly [begins: RegExp, pieces: (bytes: Bytes) => Iterable<Bytes>][] = [
  [/^\xff\xd8\xff/, jpegPieces],
  [/^\x89PNG/, pngPieces],
  [/^RIFF.{4}WEBP/s, webpPieces],
]

/** The largest drawings have a third of that. Who makes a picture of more pieces wants them to use up the memory. */
const MOST_PIECES = 100_000

/** Films and raw photos: in boxes, or with tables. A text may begin with "The free". */
const BOXES = /^(?:.{4}(?:ftyp|mdat)|\0.{3}(?:moov|wide|free|skip|pnot))/s
const TABLES = /^(?:II\*\0|MM\0\*)/
/** Others, in which only a place that stands there in words can be found: MKV, AVI, MTS, MPEG, WMV, and raw photos. */
const HARDLY_READ =
  /^(?:.E\xdf\xa3|RIFF.{4}AVI |G.{187}G.{187}G|.{4}G.{191}G.{191}G|\0\0.\xba|0&\xb2u|FUJIFILMCCD|IIU\0|IIR[OS].\0|MMOR\0)/s
const HEAD_BYTES = 400

const headOf = async (file: Blob) =>
  textAt(new Uint8Array(await file.slice(0, HEAD_BYTES).arrayBuffer()), 0, HEAD_BYTES)

/** Whether it is a film or a photo that may go on telling where it was taken. */
export async function mayTellPlace(file: Blob): Promise<boolean> {
  const head = await headOf(file)
  return HARDLY_READ.test(head) || (BOXES.test(head) && (await hasOwnNumbers(file)))
}

/**
 * The same picture without what the camera wrote beside it; a film without the place. Any other file stays as it is. The
 * first bytes decide: neither a name nor a type can be relied on.
 */
export async function withoutCameraNotes(file: Blob): Promise<Blob> {
  const head = await headOf(file)
  if (BOXES.test(head)) return withBlankPlace(file)
  if (TABLES.test(head)) return blankWhole(file)
  if (HARDLY_READ.test(head)) return blankWritten(file)
  const pieces = FORMATS.find(([begins]) => begins.test(head))?.[1]
  if (!pieces) return file
  const bytes = new Uint8Array(await file.arrayBuffer())
  try {
    const left: Bytes[] = []
    for (const piece of pieces(bytes)) if (left.push(piece) > MOST_PIECES) throw new RangeError('too many pieces')
    return new Blob(left, { type: file.type })
  } catch {
    return blankWhole(file) // it is damaged
  }
}
