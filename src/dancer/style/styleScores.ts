import type { SoundCharacter } from '@/dancer/ear/danceFrame'
import { clampUnit } from '@/dancer/moves/easing'
import type { DanceRhythm } from '@/dancer/rhythm/danceRhythm'
import { smoothFall as not, smoothStep as up, smoothWindow as win } from '@/dancer/style/softThresholds'
import { DANCE_STYLES, type DanceStyle } from '@/music/tags/danceStyle'

/** What was heard in the last seconds. */
export interface StyleEvidence extends SoundCharacter {
  flux: number
  attackDensity: number
  isMinor: boolean
  harmonic: boolean
  spectralEntropy?: number
}

/** For each style a number from 0 to 1. */
export type StyleScores = Record<DanceStyle, number>

/**
 * Only these three must be there; the scoring has a fallback for the rest it reads.
 */
type HeardRhythm = Pick<DanceRhythm, 'bpm' | 'regularity' | 'meter'> & Partial<DanceRhythm>

/**
 * How well each style fits. Soft thresholds, multiplied: a style rises with its own cues, and those of others hold it
 * back.
 * @param recognized the style that the song's genre names
 */
export function scoreDanceStyles(evidence: StyleEvidence, rhythm: HeardRhythm, recognized?: DanceStyle): StyleScores {
  const { bass, mid, treble, flux, subBass, midBass, spectralEntropy } = evidence
  const { bpm, syncopation = 0, bassOnBeat = 0, meterConfidence = 0 } = rhythm
  const attacks = rhythm.attackDensity ?? evidence.attackDensity

  // What the sound is like.
  const hasBands = subBass !== undefined && midBass !== undefined
  // Without bands, or with little bass, the share is 0.36, too low to count as deep sub or as
  // heavy bass by its sub share.
  const subShare = hasBands && bass >= 0.16 ? subBass / Math.max(0.01, subBass + midBass) : 0.36
  // Flatness goes before entropy. With neither, 0.55 lies just above the lower threshold and gives
  // almost no noise.
  const noise =
    evidence.spectralFlatness === undefined
      ? up(spectralEntropy ?? 0.55, 0.53, 0.84)
      : up(evidence.spectralFlatness, 0.06, 0.36)
  const punch = evidence.transientCrest === undefined ? 0.6 : up(evidence.transientCrest, 0.18, 0.72)
  const bright = Math.max(up(treble, 0.1, 0.27), up(evidence.spectralRolloff ?? 0, 0.2, 0.7))
  const voice = up(evidence.vocalPresence ?? evidence.vocal, 0.22, 0.41)
  const deepSub = up(subShare, 0.55, 0.76) * (1 - noise)

  // What the beat is like.
  const floor4 = rhythm.fourOnFloor ?? (hasBands ? 0 : bassOnBeat)
  // Where no half-time score exists, off-beats together with a bass that avoids the beat suggest
  // one.
  const half = rhythm.halfTimeScore ?? up(syncopation, 0.12, 0.28) * not(bassOnBeat, 0.58, 0.75)
  const steady = up(rhythm.regularity, 0.39, 0.72)

  // One factor at 0 makes the whole product 0: at 100 bpm, below 116 - 14, nothing is electro.
  const electroBase =
    steady * up(floor4, 0.5, 0.83) * win(bpm, 116, 168, 14) * up(bass, 0.37, 0.51) * up(attacks, 1.1, 2)
  const electro = electroBase * (0.87 + 0.07 * bright + 0.06 * punch)

  // A fast song counts only if it feels halved: 150 bpm needs a half-time cue above 0.18 and is
  // full from 0.6 on.
  const rapTempo = Math.max(win(bpm, 75, 120, 17), win(bpm, 124, 175, 11) * up(half, 0.18, 0.6))
  const heavyBass = Math.max(
    up(bass, 0.43, 0.57) * not(treble, 0.2, 0.34),
    up(bass, 0.28, 0.47) * up(subShare, 0.43, 0.69) * (1 - 0.65 * noise),
  )
  const voiceOverBass = up(bass, 0.29, 0.365) * voice * not(treble, 0.2, 0.35) * (1 - 0.4 * noise)
  // With bands but no four-on-floor measure, floor4 is 0 and electroBase with it. This estimate
  // then holds rap back in its place.
  const impliedFloor =
    hasBands && rhythm.fourOnFloor === undefined
      ? up(bpm, 108, 117) * up(bassOnBeat, 0.62, 0.86) * not(half, 0.2, 0.55)
      : 0
  const rap =
    steady *
    rapTempo *
    up(attacks, 0.68, 1.55) *
    (1 - 0.78 * Math.max(electroBase, impliedFloor)) *
    Math.max(heavyBass, voiceOverBass)

  const drive = up(attacks, 2.8, 4.2) * Math.max(up(bpm, 107, 127), up(flux, 0.014, 0.038))
  const guitars = up(mid, 0.21, 0.33) * up(treble, 0.2, 0.29)
  const shine = Math.max(up(evidence.spectralCentroid ?? 0, 0.17, 0.52), bright)
  // A known metal song needs less noise for the same grit; the clamp keeps the sum within 1.
  const grit = up(bass, 0.22, 0.285) * up(attacks, 3.7, 4.8) * clampUnit(noise + (recognized === 'metal' ? 0.18 : 0))
  const metal = drive * guitars * grit * (1 - 0.86 * electroBase) * (1 - 0.65 * deepSub)
  // Grit divides the two: at full grit, with nothing else against them, metal reaches 1 and rock
  // at most 0.68.
  const rock =
    drive *
    guitars *
    (1 - 0.84 * electroBase) *
    (1 - 0.76 * deepSub) *
    (1 - 0.32 * grit) *
    (0.76 + 0.16 * noise + 0.08 * shine)

  const salsa =
    steady *
    win(bpm, 96, 195, 12) *
    up(syncopation, 0.23, 0.4) *
    up(mid, 0.29, 0.42) *
    win(bass, 0.16, 0.43, 0.12) *
    up(attacks, 1.5, 2.9) *
    (1 - 0.78 * deepSub) *
    (1 - 0.48 * noise) *
    (1 - 0.55 * Math.max(electroBase, half * (hasBands ? 0.7 : 0)))

  const calm = not(attacks, 1.65, 2.45) * not(flux, 0.011, 0.021) * up(mid, 0.37, 0.56) * not(bass, 0.34, 0.5)
  const calmClean = calm * (1 - 0.69 * noise) * (1 - 0.65 * floor4) * (1 - 0.28 * punch)
  const tonal = evidence.harmonic ? 0.72 + 0.28 * up(attacks, 0.3, 0.9) : 0
  const entropyFit = spectralEntropy === undefined ? 0 : win(spectralEntropy, 0.41, 0.66, 0.1)
  const heardClassical = tonal * entropyFit * up(attacks, 0.19, 0.65)
  // A known genre replaces what was heard, so a classical song needs no fitting entropy. The
  // better classical fits, the lower flow falls, from 0.7 towards 0.45.
  const classical = calmClean * (recognized === 'classical' ? 1 : recognized === 'flow' ? 0.22 : heardClassical)
  const flow = calm * (0.7 - 0.25 * classical)

  // Taken before the final factors. Up to 0.28 it leaves minor alone, from 0.65 on it rules minor
  // out.
  const energetic = Math.max(electro, rap, salsa, rock, metal)
  const minor = evidence.isMinor
    ? up(mid, 0.3, 0.55) *
      not(attacks, 2.55, 3.65) *
      not(treble, 0.29, 0.4) *
      not(energetic, 0.28, 0.65) *
      (recognized === 'classical' ? 0.42 : 0.88)
    : 0
  const waltz =
    rhythm.meter === 3
      ? up(meterConfidence, 0.29, 0.57) *
        up(bpm, 64, 81) *
        not(attacks, 3.2, 4.5) *
        (1 - 0.78 * Math.max(noise * drive, metal, electroBase))
      : 0

  // Groove has no cues of its own beyond steadiness. Its 0.29 to 0.36 is the bar for the others.
  const scores: StyleScores = {
    groove: 0.29 + 0.07 * steady,
    flow,
    rock,
    metal,
    rap: 1.11 * rap,
    minor,
    salsa: 1.23 * salsa,
    electro,
    waltz,
    classical: 1.2 * classical,
  }
  // The genre only helps a style that is already heard: nothing up to 0.24, at most 0.055 from
  // 0.55 on.
  if (recognized && recognized !== 'groove') scores[recognized] += 0.055 * up(scores[recognized], 0.24, 0.55)
  // Factors above 1 can overshoot: a perfect rap makes 1.11 and is cut to 1.
  return eachStyle((style) => clampUnit(scores[style]))
}

export const eachStyle = (value: (style: DanceStyle) => number): StyleScores =>
  Object.fromEntries(DANCE_STYLES.map((style) => [style, value(style)])) as StyleScores

/** Together 1; the higher the score, the clearer its lead. */
export function styleProbabilities(scores: StyleScores): StyleScores {
  const highest = Math.max(...Object.values(scores))
  // Measured from the highest, the best weighs 1, so the sum cannot be 0. A style 0.115 behind
  // weighs about 0.37.
  const weights = eachStyle((style) => Math.exp((scores[style] - highest) / 0.115))
  const sum = Object.values(weights).reduce((total, weight) => total + weight, 0)
  return eachStyle((style) => weights[style] / sum)
}
