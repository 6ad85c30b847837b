import { lyricLineAt } from '@/domvara/player/lyrics'
import type { LyricLine } from '@/domvara/state/records'

/** The line to sing, and the one after it. */
export function KaraokeLines({ lines, position }: { lines: readonly LyricLine[]; position: number }) {
  const place = lyricLineAt(lines, position)
  return (
    <div className="household-karaoke" role="group" aria-label="Караоке">
      <strong>{lines[place]?.text || '♪'}</strong>
      <span>{lines[place + 1]?.text}</span>
    </div>
  )
}
