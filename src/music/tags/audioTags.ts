import type { AudioTags } from '@/cabins/musicRoomSnapshot'
import { id3GenreName } from '@/music/tags/genres'
import { asciiAt, decodeTagText, readId3v2 } from '@/music/tags/id3v2'

const TAIL = 128

/** The short tag that older files have at their end; null without one. */
function readId3v1(bytes: Uint8Array): AudioTags | null {
  const tail = bytes.subarray(-TAIL)
  if (tail.length < TAIL || asciiAt(tail, 0, 3) !== 'TAG') return null
  const textAt = (at: number) =>
    decodeTagText(0, tail.subarray(at, at + 30))
      .split('\0')[0]!
      .trim()
  const fields = { title: textAt(3), artist: textAt(33), album: textAt(63), genre: id3GenreName(tail[TAIL - 1]!) }
  return Object.fromEntries(Object.entries(fields).filter(([, value]) => value))
}

/** What an audio file says of itself; an empty record when it says nothing. */
export function readAudioTags(bytes: Uint8Array): AudioTags {
  const head = readId3v2(bytes)
  const tail = readId3v1(bytes)
  if (!tail) return head ?? {}
  if (head?.title || head?.artist || head?.cover) return { ...(tail.genre && { genre: tail.genre }), ...head }
  return { ...tail, ...(head?.genre && { genre: head.genre }) }
}

/** "Artist - Title.mp3", for files without tags. */
export function tagsFromFileName(name: string): { artist: string; title: string } {
  const words = name
    .replace(/\.[a-z0-9]{2,5}$/i, '')
    .replace(/_+/g, ' ')
    .trim()
  const [, artist, title] = /^(.*?\S)\s+[-–—]\s+(.+)$/s.exec(words) ?? []
  return artist && title ? { artist: artist.trim(), title: title.trim() } : { artist: '', title: words || name }
}
