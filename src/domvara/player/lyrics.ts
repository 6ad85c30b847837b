import { isDj } from '@/domvara/player/hostClock'
import type { LyricLine } from '@/domvara/state/records'
import { getShuttleState, setShuttleState } from '@/domvara/state/shuttleState'
import { DONE, ONLY_DJ, refused, type ShuttleResult } from '@/domvara/state/shuttleResult'

const MAX_LYRICS_BYTES = 65_536
const MAX_LYRIC_LINES = 1500
const MAX_LYRIC_CHARS = 200

const OFFSET = /^\s*\[offset:\s*([+-]?\d+)\s*\]/i
/** Sticky: a long line without stamps is looked at once, at its beginning. */
const STAMP = /\s*\[(\d{1,3}):(\d{1,2})(?:[.:](\d{1,3}))?\]/y

/** Each stamp of a line brings the line once more. */
function linesOf(line: string, offset: number): LyricLine[] {
  const times: number[] = []
  let end = 0
  for (;;) {
    STAMP.lastIndex = end
    const stamp = STAMP.exec(line)
    if (!stamp) break
    const [, minutes, seconds, fraction = ''] = stamp
    times.push(Number(minutes) * 60_000 + Number(seconds) * 1000 + Number(fraction.padEnd(3, '0')))
    end = STAMP.lastIndex
  }
  if (times.length === 0) return []
  const text = line.slice(end).trim().slice(0, MAX_LYRIC_CHARS)
  return times.map((time) => ({ atMs: Math.max(0, time - offset), text }))
}

export function parseLrc(text: string): LyricLine[] {
  let offset = 0
  const lines: LyricLine[] = []
  for (const line of text.slice(0, MAX_LYRICS_BYTES).split(/\r?\n/)) {
    const shift = OFFSET.exec(line)
    if (shift) offset = Number(shift[1])
    else for (const one of linesOf(line, offset)) lines.push(one)
  }
  return lines.toSorted((a, b) => a.atMs - b.atMs).slice(0, MAX_LYRIC_LINES)
}

/** The last line that has begun; −1 before the first. */
export function lyricLineAt(lines: readonly LyricLine[], position: number): number {
  let [low, high] = [0, lines.length]
  while (low < high) {
    const middle = (low + high) >> 1
    if (lines[middle]!.atMs <= position) low = middle + 1
    else high = middle
  }
  return low - 1
}

export async function setTrackLyrics(trackId: string, file: File): Promise<ShuttleResult> {
  if (!isDj()) return ONLY_DJ
  if (!getShuttleState().queue.some(({ id }) => id === trackId)) return refused('Такого трека нет в очереди.')
  if (file.size > MAX_LYRICS_BYTES) return refused('Файл текста больше 64 КБ.')
  const text = await file.text().catch(() => '') // a file that is gone has no lines either
  if (!isDj()) return ONLY_DJ
  const lines = parseLrc(text)
  if (lines.length === 0) return refused('В файле нет строк с метками времени – нужен формат LRC: [мм:сс.xx] текст.')
  setShuttleState({ lyrics: new Map(getShuttleState().lyrics).set(trackId, lines) })
  return DONE
}
