import type { Bytes } from '@/core/bytes'

/** Elements of a WebM file. Those in PARENTS hold others, all the rest is passed over as a whole. */
const HEAD = 0x1a45dfa3
const TRACK = 0xae
const CLUSTER = 0x1f43b675
const PARENTS = new Set([0x18538067 /* all but the head */, 0x1549a966 /* about it */, 0x1654ae6b, TRACK, CLUSTER])
const DURATION = 0x4489
const TRACK_NUMBER = 0xd7
const TRACK_TYPE = 0x83
const SOUND = 2
const CLUSTER_TIME = 0xe7
const BLOCK = 0xa3
const BEGIN_HERE = 0x80
/** Sound and pictures of hours have fewer. A file of nothing but empty ones would hold up the page for half a minute. */
const MOST_ELEMENTS = 1_000_000

/**
 * Firefox doesn't write how long its recordings are, nor that one may begin at any piece of their sound. Without that
 * Chromium ends at its first seek. Puts both right in place; any other file stays as it is.
 */
export function repairRecording(bytes: Bytes): Bytes {
  const number = (from: number, to: number, first = bytes[from]!) =>
    bytes.subarray(from + 1, to).reduce((value, byte) => value * 256 + byte, first)
  /** Names and sizes tell by the zeros that they begin with how many bytes they have. */
  const width = (at: number) => Math.clz32(bytes[at]!) - 23

  const soundTracks = new Set<number>()
  const pieces: number[] = []
  let [track, clusterTime, lastTime, unknownLength, at] = [0, 0, 0, 0, 0]
  for (let count = 0; at < bytes.length; count++) {
    if (count > MOST_ELEMENTS) return bytes
    const sizeAt = at + width(at)
    const id = number(at, sizeAt)
    if (at === 0 && id !== HEAD) return bytes
    const start = sizeAt + width(sizeAt)
    const end = start + number(sizeAt, start, bytes[sizeAt]! & (0xff >> width(sizeAt)))
    if (id === DURATION && end - start === 8 && number(start, end) === 0) unknownLength = start
    if (id === TRACK_NUMBER) track = number(start, end)
    if (id === TRACK_TYPE && bytes[start] === SOUND) soundTracks.add(track)
    if (id === CLUSTER_TIME) clusterTime = number(start, end)
    if (id === BLOCK) {
      lastTime = clusterTime + ((bytes[start + 1]! << 24) >> 16) + bytes[start + 2]!
      if (soundTracks.has(bytes[start]! & 0x7f)) pieces.push(start + 3)
    }
    at = PARENTS.has(id) ? start : end
  }
  if (at !== bytes.length) return bytes // it breaks off
  for (const flags of pieces) bytes[flags]! |= BEGIN_HERE
  if (unknownLength) new DataView(bytes.buffer, bytes.byteOffset).setFloat64(unknownLength, lastTime)
  return bytes
}
