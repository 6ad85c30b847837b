import type { AudioTags } from '@/cabins/musicRoomSnapshot'
import { parseGenreText } from '@/music/tags/genres'

/* Reads the tag at the head of an audio file. Whatever is damaged is left out; nothing here throws. */

const HEADER = 10
const TEXT_FRAMES = new Map([
  ['TIT2', 'title'],
  ['TPE1', 'artist'],
  ['TALB', 'album'],
  ['TCON', 'genre'],
] as const)

export const asciiAt = (bytes: Uint8Array, at: number, length: number): string =>
  String.fromCharCode(...bytes.subarray(at, at + length))

const byteAt = (bytes: Uint8Array, at: number) => bytes[at] ?? 0
const joinBytes = (bytes: Uint8Array, at: number, base: number) =>
  [0, 1, 2, 3].reduce((sum, step) => sum * base + (byteAt(bytes, at + step) % base), 0)

/** Four bytes of seven bits each. */
const readSynchsafeInt = (bytes: Uint8Array, at: number) => joinBytes(bytes, at, 128)
const readUint32BE = (bytes: Uint8Array, at: number) => joinBytes(bytes, at, 256)

function utf16(bytes: Uint8Array): string {
  const isBigEndian = bytes[0] === 0xfe && bytes[1] === 0xff
  return new TextDecoder(isBigEndian ? 'utf-16be' : 'utf-16le').decode(bytes) // drops the mark
}

/** Older Russian programs wrote their own letters where the format means Latin ones. */
function isRussian(bytes: Uint8Array): boolean {
  let more = 0
  for (const byte of bytes) {
    if (byte >= 0xc0 || byte === 0xa8 || byte === 0xb8) more++ // the two are Ё and ё
    else if (/[a-z]/i.test(String.fromCharCode(byte))) more--
  }
  return more > 0
}

/** `encoding`: the byte that stands before each text. */
export function decodeTagText(encoding: number, bytes: Uint8Array): string {
  const names = new Map([
    [0, isRussian(bytes) ? 'windows-1251' : 'windows-1252'],
    [2, 'utf-16be'],
    [3, 'utf-8'],
  ])
  const name = names.get(encoding)
  const text = name ? new TextDecoder(name).decode(bytes) : utf16(bytes)
  return text.replace(/\0+$/, '').trim()
}

function findTextTerminator(bytes: Uint8Array, start: number, encoding: number): number {
  const width = encoding === 1 || encoding === 2 ? 2 : 1
  for (let at = start; at + width <= bytes.length; at += width)
    if (bytes[at] === 0 && (width === 1 || bytes[at + 1] === 0)) return at
  return bytes.length
}

function readPicture(data: Uint8Array): AudioTags['cover'] {
  const encoding = byteAt(data, 0)
  const mimeEnd = findTextTerminator(data, 1, 0)
  const mime = decodeTagText(0, data.subarray(1, mimeEnd)) || 'image/jpeg'
  const picture = findTextTerminator(data, mimeEnd + 2, encoding) + (encoding === 1 || encoding === 2 ? 2 : 1)
  if (picture >= data.length) return undefined
  return { mime: mime.includes('/') ? mime : `image/${mime}`, data: new Uint8Array(data.subarray(picture)) }
}

/** Null without such a tag. */
export function readId3v2(bytes: Uint8Array): AudioTags | null {
  const version = byteAt(bytes, 3)
  const flags = byteAt(bytes, 5)
  const isReadable = (version === 3 || version === 4) && !(flags & 0x80)
  if (bytes.length < HEADER || asciiAt(bytes, 0, 3) !== 'ID3' || !isReadable) return null
  const readSize = version === 4 ? readSynchsafeInt : readUint32BE
  const packed = version === 4 ? 0x0e : 0xc0
  const end = Math.min(bytes.length, HEADER + readSynchsafeInt(bytes, 6))
  let at = HEADER
  if (flags & 0x40) at += readSize(bytes, at) + (version === 3 ? 4 : 0)

  const tags: AudioTags = {}
  while (end - at >= HEADER) {
    const id = asciiAt(bytes, at, 4)
    const size = readSize(bytes, at + 4)
    const isPacked = byteAt(bytes, at + 9) & packed
    const data = bytes.subarray(at + HEADER, at + HEADER + size)
    at += HEADER + size
    if (!/^[A-Z0-9]{4}$/.test(id) || size <= 0 || at > end) break
    if (!isPacked) readFrame(tags, id, data)
  }
  return tags
}

function readFrame(tags: AudioTags, id: string, data: Uint8Array): void {
  if (id === 'APIC') {
    const cover = tags.cover ?? readPicture(data)
    if (cover) tags.cover = cover
    return
  }
  const field = (TEXT_FRAMES as ReadonlyMap<string, 'title' | 'artist' | 'album' | 'genre'>).get(id)
  const text = field && decodeTagText(byteAt(data, 0), data.subarray(1))
  const value = field === 'genre' && text ? parseGenreText(text) : text
  if (field && value) tags[field] = value
}
