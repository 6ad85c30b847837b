import { AUDIBLE_LEVEL, type DanceAudioFrame, hitStrength } from '@/dancer/ear/danceFrame'
import { clampUnit, wrap } from '@/dancer/moves/easing'
import type { DanceRhythm } from '@/dancer/rhythm/danceRhythm'
import { MeterVote } from '@/dancer/rhythm/meterFit'
import { QuarterEvidence } from '@/dancer/rhythm/quarterPattern'
import { Resonance } from '@/dancer/rhythm/resonance'
import { DEFAULT_PERIOD, SHORTEST_PERIOD, TempoEvidence } from '@/dancer/rhythm/tempoEvidence'

const LONGEST_STEP_MS = 65
const ATTACK_SPACING_MS = 95
const DENSITY_MS = 2000
/** So long a hit grows, since the spectrum looks back as far. */
const SWELL_MS = 94
const LOCKED = 0.38

const within = (limit: number, value: number) => Math.min(limit, Math.max(-limit, value))
/** How far it is to the nearest whole beat, -0.5 to 0.5. */
const nearest = (beats: number) => beats - Math.round(beats)
const share = (part: number, whole: number) => (whole > 0.65 ? clampUnit(part / whole) : 0)
const settled = (step: number, time: number) => 1 - Math.exp(-step / time)

/** Counts that fade, so that they tell of the last seconds. */
const NOTHING_RECENT = {
  attacks: 0,
  offbeats: 0,
  bassAttacks: 0,
  bassAnchors: 0,
}
const NO_AVERAGE = { flux: 0, level: 0, bass: 0 }

/** The strength of what begins in a frame, all 0 to 1. */
function hearHit(frame: DanceAudioFrame | null) {
  const { bass = 0, mid = 0, treble = 0 } = frame?.onsets ?? {}
  return {
    bass: clampUnit(bass),
    mid: clampUnit(mid),
    treble: clampUnit(treble),
    strength: frame ? hitStrength(frame) : 0,
    level: clampUnit(frame?.level ?? 0),
  }
}

/**
 * Counts the beats of the music. The count grows evenly and is whole on the beats; hits pull it into place, and never
 * back. Times are in ms, phases in beats.
 */
export class BeatTracker {
  readonly #tempo = new TempoEvidence()
  readonly #bars = new MeterVote()
  readonly #quarters = new QuarterEvidence()
  readonly #resonance = new Resonance()
  #sourceRevision: number | undefined
  /** The ear may give one reading to two pictures. */
  #lastHeard: DanceAudioFrame | null = null
  #lastFrame: number | undefined
  #lastBeat = -Infinity
  #lastAttack = -Infinity
  #period = DEFAULT_PERIOD
  #phase = 0
  /** What the phase still has to catch up with. */
  #correction = 0
  #average = NO_AVERAGE
  #accent = 0
  #recent = { ...NOTHING_RECENT }
  #attackDensity = 0

  /** The phase after this frame; without a frame the beat goes on by itself. */
  update(now: number, frame: DanceAudioFrame | null): number {
    if (!Number.isFinite(now) || now < (this.#lastFrame ?? -Infinity)) return this.#phase
    const elapsed = now - (this.#lastFrame ?? now)
    const step = Math.min(elapsed, LONGEST_STEP_MS)
    this.#lastFrame = now
    this.#followSource(frame?.sourceRevision)
    this.#advance(step, elapsed)

    const hit = hearHit(frame)
    const { flux, level, bass } = this.#average
    const isAttack = hit.strength > Math.max(0.0055, 1.65 * flux) && hit.level > Math.max(0.002, 0.5 * level)
    const isBass = hit.bass > Math.max(0.012, 2.5 * bass, 0.48 * hit.mid)
    const a = settled(step, 390)
    this.#average = {
      flux: flux + a * (hit.strength - flux),
      level: level + a * (hit.level - level),
      bass: bass + a * (hit.bass - bass),
    }
    this.#resonance.hear(step, hit.strength)
    const accent = 0.3 * hit.strength + 0.7 * hit.bass
    if (now - this.#lastAttack > SWELL_MS) this.#bars.vote()
    else if (frame !== this.#lastHeard) this.#bars.strengthen(accent)
    this.#lastHeard = frame
    if (frame?.onsets && !frame.levelOnly && hit.level >= AUDIBLE_LEVEL) {
      const isMid = hit.mid > Math.max(0.012, 0.8 * hit.bass, 0.55 * hit.treble)
      this.#quarters.observe(now, this.#phase, this.#period, this.regularity(now), {
        bass: isAttack && isBass ? hit.bass : 0,
        mid: isAttack && isMid ? hit.mid : 0,
      })
    }

    if (!isAttack || now - this.#lastAttack < ATTACK_SPACING_MS) return this.#phase
    this.#lastAttack = now
    if (!frame?.levelOnly) this.#attackDensity += 1000 / DENSITY_MS
    this.#accent = Math.max(this.#accent, clampUnit(6 * hit.strength + 2 * hit.bass))
    this.#takeHit(now, isBass, accent)
    return this.#phase
  }

  /** How sure the beat is at that time. */
  regularity(now: number): number {
    return this.#tempo.regularity(Math.max(0, now - this.#lastBeat))
  }

  readRhythm(): DanceRhythm {
    const now = this.#lastFrame ?? 0
    const regularity = this.regularity(now)
    const { size, offset, confidence } = this.#bars.meter
    const whole = Math.round(this.#phase)
    const phase = Math.abs(this.#phase - whole) < 1e-8 ? whole : this.#phase
    const measurePhase = wrap(phase - offset, size)
    const meterConfidence = confidence * regularity
    const { attacks, offbeats, bassAttacks, bassAnchors } = this.#recent
    return {
      bpm: 60_000 / this.#period,
      regularity,
      beatPhase: phase - Math.floor(phase),
      meter: size,
      meterConfidence,
      measurePhase,
      beatInMeasure: Math.floor(measurePhase),
      downbeat: meterConfidence * Math.exp(-10 * Math.min(measurePhase, size - measurePhase)),
      accent: this.#accent,
      syncopation: share(offbeats, attacks),
      bassOnBeat: share(bassAnchors, bassAttacks),
      ...this.#quarters.pattern(now, regularity),
      attackDensity: this.#attackDensity,
    }
  }

  /** What was learnt of one song says nothing about the next; the beat itself runs on. */
  #followSource(revision: number | undefined): void {
    if (revision === undefined) return
    if (this.#sourceRevision !== undefined && revision !== this.#sourceRevision) {
      this.#lastBeat = this.#lastAttack = -Infinity
      this.#tempo.targetPeriod = DEFAULT_PERIOD
      this.#correction = this.#accent = this.#attackDensity = 0
      this.#average = NO_AVERAGE
      this.#recent = { ...NOTHING_RECENT }
      this.#quarters.forgetSound()
      this.#resonance.clear()
      this.#clearTempoEvidence()
    }
    this.#sourceRevision = revision
  }

  #clearTempoEvidence(): void {
    this.#tempo.clear()
    this.#bars.clear()
    this.#quarters.clear()
  }

  #advance(step: number, elapsed: number): void {
    this.#period += (this.#tempo.targetPeriod - this.#period) * settled(step, 400)
    const advance = step / this.#period
    const pull = within(0.31 * advance, this.#correction * settled(step, 380))
    this.#correction -= pull
    this.#phase += advance + pull
    this.#accent *= Math.exp(-step / 145)
    const fading = Math.exp(-step / DENSITY_MS)
    for (const key of Object.keys(this.#recent) as (keyof typeof NOTHING_RECENT)[]) this.#recent[key] *= fading
    this.#attackDensity *= Math.exp(-elapsed / DENSITY_MS)
  }

  /** Decides whether a hit is a beat, and moves the count there. */
  #takeHit(now: number, isBass: boolean, accent: number): void {
    const recent = this.#recent
    const interval = now - this.#lastBeat
    const beat = Math.round(this.#phase)
    const off = Math.abs(this.#phase - beat)
    const isLocked = this.regularity(now) > LOCKED
    recent.attacks++
    if (isLocked && off > 0.24 && !isBass) recent.offbeats++
    if (isBass) recent.bassAttacks++

    this.#bars.hear(now, accent)
    const swing = this.#resonance.beat
    if (swing) {
      // The first hits decided, and often they merely lay where the ear opened.
      const apart = nearest(swing.phase - this.#phase - this.#correction)
      this.#correction += apart
      if (this.#tempo.correct(swing.period) || Math.abs(apart) > 0.25) {
        this.#bars.recount(now, this.#phase + this.#correction, swing.period)
        this.#quarters.clear()
      }
      if (Math.abs(nearest(swing.phase)) > 0.25) return
    }

    const { targetPeriod } = this.#tempo
    if (interval < Math.max(SHORTEST_PERIOD, 0.57 * this.#period)) return
    const fits = Math.abs(interval - targetPeriod) < 0.18 * targetPeriod
    if (isLocked && off > 0.25 && !isBass && !fits && interval < 2.25 * this.#period) return
    if (isBass) recent.bassAnchors++
    const goesOn = this.#tempo.note(interval, swing?.period ?? this.#period, isLocked || swing !== undefined)
    if (!goesOn) this.#clearTempoEvidence()
    this.#lastBeat = now
    if (!swing) this.#correction = 0.95 * (beat - this.#phase)
    if (!goesOn || (!swing && off > 0.24)) return // beside silence, or where the ear opened, anything is loud
    this.#bars.record(Math.round(this.#phase + this.#correction))
  }
}
