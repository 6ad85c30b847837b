/*
 * Decides when a leading style becomes the danced one. A leader is first named as candidate, then
 * gathers time until it has its required hold and the last change is far enough back. Other
 * leaders drain that time instead of ending it at once.
 */
import type { DanceStyle } from '@/music/tags/danceStyle'

const MS_BETWEEN_CHANGES = 3800

/** Styles that a genre's own one may turn out to be. */
const KIN: Partial<Record<DanceStyle, readonly DanceStyle[]>> = {
  flow: ['waltz', 'minor', 'classical'],
  classical: ['waltz', 'flow', 'minor'],
  waltz: ['flow', 'classical'],
  metal: ['rock'],
  rock: ['metal'],
}

export const stylesAgree = (style: DanceStyle, recognized: DanceStyle | undefined): boolean =>
  !recognized || style === recognized || Boolean(KIN[recognized]?.includes(style))

function holdFor(leader: DanceStyle, style: DanceStyle, recognized: DanceStyle | undefined): number {
  // Checked first, so the way back to groove is the slowest whatever the genre.
  if (leader === 'groove') return 4200
  if (!stylesAgree(leader, recognized)) return 3000
  return style === 'groove' ? 1200 : 2200
}

/** Keeps the style until another one has led for long enough. All times count only while music is heard. */
export class StyleHold {
  style: DanceStyle = 'groove'
  #sinceChange = MS_BETWEEN_CHANGES
  #candidate: DanceStyle | undefined
  #led = 0
  #required = 0

  observe(leader: DanceStyle, recognized: DanceStyle | undefined, elapsed: number): void {
    if (leader !== this.#candidate && this.#led > 0) {
      // While time is left, the old candidate stays and the new leader is not yet named.
      this.#led = Math.max(0, this.#led - 2 * elapsed)
      if (this.#led > 0) return
      this.clearCandidate()
    }
    if (leader === this.style) return
    const hold = holdFor(leader, this.style, recognized)
    if (leader !== this.#candidate) {
      this.#candidate = leader
      this.#required = hold
      return
    }
    // A requirement may grow on the way but not shrink, even if the genre changes.
    this.#required = Math.max(hold, this.#required)
    this.#led = Math.min(this.#required, this.#led + elapsed)
    // A full lead waits here, capped, until the gap between changes is over.
    if (this.#led < this.#required || this.#sinceChange < MS_BETWEEN_CHANGES) return
    this.style = leader
    this.#sinceChange = 0
    this.clearCandidate()
  }

  hear(elapsed: number): void {
    this.#sinceChange = Math.min(MS_BETWEEN_CHANGES, this.#sinceChange + elapsed)
  }

  clearCandidate(): void {
    this.#candidate = undefined
    this.#led = this.#required = 0
  }
}
