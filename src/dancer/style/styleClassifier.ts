/*
 * Turns frames and rhythm into one dance style. Each audible frame is smoothed into evidence; once
 * enough music was heard, the evidence is scored at intervals, the scores become slowly moving
 * probabilities, and their leader goes to the hold, which alone decides when the style changes.
 * Two clocks matter: the time of the last call and that of the last audible one, and only steps
 * between audible neighbours count as heard. Silence and a new source wipe the evidence but leave
 * the style.
 */
import { AUDIBLE_LEVEL, type DanceAudioFrame, hitStrength, type SoundCharacter } from '@/dancer/ear/danceFrame'
import type { DanceRhythm } from '@/dancer/rhythm/danceRhythm'
import { PitchMemory } from '@/dancer/style/pitchMemory'
import { StyleHold, stylesAgree } from '@/dancer/style/styleHold'
import {
  eachStyle,
  scoreDanceStyles,
  type StyleEvidence,
  styleProbabilities,
  type StyleScores,
} from '@/dancer/style/styleScores'
import { DANCE_STYLES, type DanceStyle } from '@/music/tags/danceStyle'

const LONGEST_STEP_MS = 80
const SMOOTHING_MS = 960
/**
 * The bands climb from 0 and by then have reached 1 - exp(-2100 / 960), or 89 percent, of a
 * constant value.
 */
const WARM_AFTER_MS = 2100
const SCORE_EVERY_MS = 96
const PROBABILITY_MS = 3200
const ATTACK_SPACING_MS = 115
const LOWEST_LEAD = 0.39
/** A shorter pause changes nothing, a longer one ends what was about to change. */
const PAUSE_MS = 500
const SILENCE_MS = 4400

/** What the classifier knows, for whoever wants to see why it answers so. */
interface StyleInspection {
  style: DanceStyle
  isMinor: boolean
  probabilities?: StyleScores
  evidence: Omit<StyleEvidence, 'isMinor'> & Pick<DanceRhythm, 'fourOnFloor' | 'halfTimeScore'>
}

/** Names the style that the music asks for. Times are in ms. */
export class DanceStyleClassifier {
  readonly #hold = new StyleHold()
  readonly #pitches = new PitchMemory()
  #last: number | undefined
  #heardAt: number | undefined
  #sourceRevision: number | undefined
  /** How long music was heard, up to where scoring begins. */
  #activeMs = 0
  #character: SoundCharacter = { bass: 0, mid: 0, treble: 0, vocal: 0 }
  #flux = 0
  #entropy: number | undefined
  #attacks = 0
  #lastAttack = -Infinity
  #isInAttack = false
  #probabilities: StyleScores | undefined
  #scoredAt = -Infinity
  #sinceScore = 0
  #rhythm: DanceRhythm | undefined

  /** @param recognized the style that the song's genre names */
  update(now: number, frame: DanceAudioFrame | null, rhythm: DanceRhythm, recognized?: DanceStyle): DanceStyle {
    const before = this.#last
    // A time that runs backwards or is not finite leaves all state as it was.
    if (!Number.isFinite(now) || now < (before ?? -Infinity)) return this.#hold.style
    this.#last = now
    // A missing frame keeps the known revision, so silence does not pass for a new source. Nor
    // does the very first one.
    const revision = frame?.sourceRevision ?? this.#sourceRevision
    const isNew = this.#sourceRevision !== undefined && revision !== this.#sourceRevision
    this.#sourceRevision = revision
    if (isNew) this.#clearEvidence()
    // The negated comparison also turns away a level of NaN. Here #last has moved on and #heardAt
    // has not, which tells the next audible frame of the break.
    if (!frame || frame.levelOnly || !(frame.level >= AUDIBLE_LEVEL)) return this.#hold.style

    const gap = now - (this.#heardAt ?? now)
    if (gap >= SILENCE_MS) this.#clearEvidence()
    else if (gap >= PAUSE_MS) {
      this.#hold.clearCandidate()
      this.#isInAttack = false
      this.#sinceScore = 0
    }
    // After even one silent call #heardAt lags behind the previous call, and the step counts as 0.
    const isOn = !isNew && gap < PAUSE_MS && before !== undefined && this.#heardAt === before
    const elapsed = isOn ? Math.min(now - before, LONGEST_STEP_MS) : 0
    this.#heardAt = now
    this.#activeMs = Math.min(WARM_AFTER_MS, this.#activeMs + elapsed)
    this.#hold.hear(elapsed)
    this.#gather(now, frame, elapsed)
    if (this.#activeMs < WARM_AFTER_MS) return this.#hold.style

    this.#sinceScore += elapsed
    if (now - this.#scoredAt >= SCORE_EVERY_MS) this.#score(now, rhythm, recognized)
    // Runs on each warm frame, also between scorings, since the hold adds up how long a lead
    // lasts.
    this.#hold.observe(this.#leadingStyle(recognized), recognized, elapsed)
    return this.#hold.style
  }

  inspect(): StyleInspection {
    const { isMinor, ...evidence } = this.#evidence()
    // The rhythm is the one last scored with. Before the first scoring there is none, and the
    // classifier's own attack density stands in.
    const { attackDensity = evidence.attackDensity, fourOnFloor, halfTimeScore } = this.#rhythm ?? {}
    return {
      style: this.#hold.style,
      isMinor,
      ...(this.#probabilities && { probabilities: { ...this.#probabilities } }),
      evidence: {
        ...evidence,
        attackDensity,
        ...(fourOnFloor !== undefined && { fourOnFloor }),
        ...(halfTimeScore !== undefined && { halfTimeScore }),
      },
    }
  }

  /** Smooths what the frame says into what the last second was like. */
  #gather(now: number, frame: DanceAudioFrame, elapsed: number): void {
    const { character, spectralEntropy, chroma } = frame
    // A step of 20 ms weighs about 0.021; a step of 0 leaves the averages alone.
    const k = 1 - Math.exp(-elapsed / SMOOTHING_MS)
    const strength = hitStrength(frame)
    // The count leaks at the same pace: four attacks a second settle around 3.84, and #evidence
    // divides by 0.96 to get 4 back.
    this.#attacks *= 1 - k
    // Compared before this strength joins the average, so a hit does not raise its own threshold.
    const isAttack = strength > Math.max(0.006, 1.65 * this.#flux)
    // Only the rise counts, so a long hit is one attack.
    if (isAttack && !this.#isInAttack && now - this.#lastAttack >= ATTACK_SPACING_MS) {
      this.#lastAttack = now
      this.#attacks++
    }
    this.#isInAttack = isAttack
    this.#flux += k * (strength - this.#flux)
    for (const key of Object.keys(character) as (keyof SoundCharacter)[]) {
      const value = character[key]
      if (value === undefined || !Number.isFinite(value)) continue
      const held = this.#character[key] ?? value
      this.#character[key] = held + k * (value - held)
    }
    const hasEntropy = spectralEntropy !== undefined && Number.isFinite(spectralEntropy)
    // Unlike the bands, the entropy is forgotten when a frame lacks it, and the next value is
    // taken whole instead of climbing from 0.
    const held = this.#entropy ?? spectralEntropy ?? 0
    this.#entropy = hasEntropy ? held + k * (spectralEntropy - held) : undefined
    this.#pitches.observe(now, chroma)
  }

  #evidence(): StyleEvidence {
    return {
      ...this.#character,
      flux: this.#flux,
      attackDensity: this.#attacks / (SMOOTHING_MS / 1000),
      isMinor: this.#pitches.minor,
      harmonic: this.#pitches.harmonic,
      ...(this.#entropy !== undefined && { spectralEntropy: this.#entropy }),
    }
  }

  #score(now: number, rhythm: DanceRhythm, recognized: DanceStyle | undefined): void {
    const target = styleProbabilities(scoreDanceStyles(this.#evidence(), rhythm, recognized))
    // The first scoring is taken whole. Later, 100 ms of music move the probabilities by about 3
    // percent of the way.
    const weight = 1 - Math.exp(-this.#sinceScore / PROBABILITY_MS)
    const held = this.#probabilities ?? target
    this.#probabilities = eachStyle((style) => held[style] + weight * (target[style] - held[style]))
    this.#sinceScore = 0
    this.#scoredAt = now
    this.#rhythm = rhythm
  }

  /** Whoever leads clearly; the present style where nobody does. */
  #leadingStyle(recognized: DanceStyle | undefined): DanceStyle {
    const { style } = this.#hold
    const scores = this.#probabilities
    if (!scores) return style
    // Starting from the present style with a strict comparison, a tie changes nothing.
    const best = DANCE_STYLES.reduce((leader, next) => (scores[next] > scores[leader] ? next : leader), style)
    const lead = stylesAgree(best, recognized) ? 0.12 : 0.19
    // With groove at 0.30, rock leads from 0.42 on; if the genre speaks against rock, from 0.49.
    return scores[best] >= LOWEST_LEAD && scores[best] >= scores[style] + lead ? best : style
  }

  /** The style stays: silence says nothing about it. */
  #clearEvidence(): void {
    this.#hold.clearCandidate()
    this.#pitches.clear()
    this.#activeMs = this.#flux = this.#attacks = this.#sinceScore = 0
    this.#character = { bass: 0, mid: 0, treble: 0, vocal: 0 }
    this.#entropy = this.#probabilities = this.#rhythm = undefined
    this.#lastAttack = this.#scoredAt = -Infinity
    this.#isInAttack = false
  }
}
