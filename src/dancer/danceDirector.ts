/*
 * Turns audio frames, or a demonstration's own clock, into one moment of dance per call. Each call
 * first finds the energy and the beat, then the wanted style, then whether a duet or a partner
 * phrase is on, and only then lets the style clock change. That order matters, because duets and
 * partner phrases hold back a change of style, and a style still fading holds back the next
 * partner phrase. Calls must come in order of time, since energy, voice, beat and phrases all
 * build on the call before.
 */
import { PartnerPhrase } from '@/dancer/choreography/partnerPhrase'
import { StyleClock } from '@/dancer/choreography/styleClock'
import type { DanceMoment } from '@/dancer/danceMoment'
import { AUDIBLE_LEVEL, type DanceAudioFrame } from '@/dancer/ear/danceFrame'
import type { DanceReader } from '@/dancer/ear/danceReader'
import { clampUnit, wrap } from '@/dancer/moves/easing'
import type { MoveName } from '@/dancer/moves/moveName'
import { RhythmClock, SURE_METER } from '@/dancer/rhythm/rhythmClock'
import { MOST_DANCERS } from '@/dancer/stage/stageLayout'
import { DanceStyleClassifier } from '@/dancer/style/styleClassifier'
import { DANCE_STYLES, type DanceStyle } from '@/music/tags/danceStyle'

/** What the screen wants at this moment. */
export interface DanceWishes {
  /** 0 to 1. */
  intensity: number
  /** The cabin's own queue plays here. */
  queue: boolean
  /**
   * Two or more can pair up; a duet needs fewer than MOST_DANCERS, as the guest takes room too.
   */
  dancers: number
  /** The style that the song's genre names. */
  recognized?: DanceStyle
  /** Full motion is 1, less is half of it. */
  motion: number
}

/** A dance to look at. */
export interface Demonstration {
  /** Without music, at 120 beats a minute. */
  running?: boolean
  /** Also the first one to music. */
  style?: DanceStyle
  /**
   * Danced throughout: it rules out partner phrases, duets and style changes.
   */
  move?: MoveName
  /**
   * Repeats the duet scene without a break, instead of once in a long cycle.
   */
  duet?: boolean
  startBeat?: number
}

/**
 * A longer gap between two calls counts as this much, so nothing leaps after a pause.
 */
const LONGEST_STEP_MS = 64
/**
 * Short gaps in the sound do not make them sink.
 */
const ENERGY_HOLD_MS = 380
const DUET_CYCLE_BEATS = 512
/**
 * Counted within each cycle: beats 272 to 296, then 784 to 808.
 */
const DUET_START_BEAT = 272
const DUET_BEATS = 24

/** How a figure stands when nothing moves. */
export const stillMoment = (style: DanceStyle = 'groove'): DanceMoment => ({
  beat: 0.35,
  energy: 0,
  motion: 1,
  still: true,
  voice: 0,
  accent: 0,
  downbeat: 0,
  microphone: 0,
  blend: 1,
  style: { style, startBeat: 0, stuntEnergy: 0 },
})

/**
 * Exponential, so two steps of 8 ms lead as far as one of 16, and a step of 0 changes nothing.
 */
const approach = (from: number, to: number, ms: number, pace: number) => from + (to - from) * (1 - Math.exp(-ms / pace))

/** Louder at once, quieter with time. */
export const smoothEnergy = (energy: number, target: number, ms: number): number => {
  const [now, wanted] = [clampUnit(energy), clampUnit(target)]
  return approach(now, wanted, ms, wanted > now ? 170 : 460)
}

/** How much a level makes one want to move. */
export const levelEnergy = (level: number): number =>
  clampUnit(level / 0.012) * Math.max(0.38, clampUnit(4.4 * Math.sqrt(level)))

/** Hears the music and decides what is danced. A new one begins from nothing: it learns the beat anew. */
export class DanceDirector {
  readonly #reader: DanceReader
  readonly #demo: Demonstration | undefined
  readonly #tellStyle: (style: DanceStyle) => void
  readonly #rhythm = new RhythmClock()
  readonly #classifier = new DanceStyleClassifier()
  readonly #partners = new PartnerPhrase()
  readonly #styles: StyleClock
  /**
   * The style last told to the caller, who hears of it again only when it changes.
   */
  #shown: DanceStyle
  #last: number | undefined
  #demoBeat: number
  /**
   * Before the wish for less motion is applied.
   */
  #energy = 0
  #target = 0
  #heardAt = -Infinity
  #voice = 0
  /** No style is fading out. */
  #settled = true
  /** The cycle whose duet will be danced. */
  #armedCycle = -1

  constructor(reader: DanceReader, tellStyle: (style: DanceStyle) => void, demonstration: Demonstration = {}) {
    // One that is not running still lends its style to the beginning, but the music leads.
    const demo = demonstration.running ? demonstration : undefined
    this.#reader = reader
    this.#demo = demo
    this.#tellStyle = tellStyle
    this.#demoBeat = demonstration.startBeat ?? 0
    this.#shown = demonstration.style ?? 'groove'
    // Given the start beat, the clock does not take phrases before it for ones that just ended. A
    // demonstration has full stunt energy at once, as the clock would otherwise wait for the first
    // phrase end.
    this.#styles = new StyleClock(this.#shown, this.#demoBeat, demo ? 1 : 0)
    tellStyle(this.#shown)
  }

  /** @param now in ms */
  advance(now: number, wishes: DanceWishes): DanceMoment {
    // The first call, and a clock that goes backwards, count as 0 ms.
    const ms = Math.min(LONGEST_STEP_MS, Math.max(0, now - (this.#last ?? now)))
    this.#last = now
    const demo = this.#demo
    const frame = demo ? null : this.#reader.read(wishes.queue)
    const audible = frame !== null && frame.level >= AUDIBLE_LEVEL
    const energy = this.#feel(now, ms, frame, audible, wishes)
    if (demo) this.#demoBeat += ms / 500
    const tick = demo ? undefined : this.#rhythm.update(now, frame)
    const beat = tick?.phase ?? this.#demoBeat
    const { rhythm } = this.#rhythm
    // A demonstration without a style takes the next one every 24 beats: beat 50 gives index 2.
    const wanted = demo
      ? (demo.style ?? DANCE_STYLES[wrap(Math.floor(beat / 24), DANCE_STYLES.length)]!)
      : this.#classifier.update(now, frame, rhythm, wishes.recognized)

    const cycle = Math.floor(beat / DUET_CYCLE_BEATS)
    // Beats since the duet began, negative before it: beat 800 is 288 into its cycle and so 16
    // into the duet.
    const duet = demo?.duet ? wrap(beat, DUET_BEATS) : wrap(beat, DUET_CYCLE_BEATS) - DUET_START_BEAT
    const inDuet = !demo?.move && duet >= 0 && duet < DUET_BEATS
    // A function, because the cycle may be armed further down: the same moment then already
    // carries the duet.
    const mayDance = () => inDuet && (demo?.duet === true || this.#armedCycle === cycle)

    const sureMeter = rhythm.meterConfidence > SURE_METER ? tick?.meter : undefined
    // A waltz is counted in three even while the music's meter is unsure. The heard place in the
    // bar is used only if both meters agree; otherwise whole beats are counted.
    const meter = this.#shown === 'waltz' || sureMeter === 3 ? 3 : 4
    const partners = this.#partners.update({
      beat,
      style: this.#shown,
      meter,
      measureBeat: sureMeter === meter ? rhythm.beatInMeasure : wrap(Math.floor(beat), meter),
      enabled: !demo?.move && wishes.dancers >= 2 && !mayDance(),
      ready: this.#settled && (demo !== undefined || (audible && rhythm.regularity > 0.44 && energy > 0.38)),
    })
    // Needs the partners of this very moment, so they are updated first.
    const mayChange = !demo?.move && (audible || demo !== undefined) && !mayDance() && !partners
    const { current, previous, blend } = this.#styles.update(beat, wanted, mayChange, energy, tick?.beatInMeasure ?? 0)
    this.#settled = !previous
    if (current.style !== this.#shown) {
      this.#shown = current.style
      this.#tellStyle(current.style)
    }
    // The share of rap in the crossfade: a quarter of the way from rap to rock it is still 0.75.
    const microphone = (current.style === 'rap' ? blend : 0) + (previous?.clock.style === 'rap' ? 1 - blend : 0)

    const few = wishes.dancers < MOST_DANCERS
    const ready = rhythm.regularity > 0.45 && energy > 0.39
    // Decided in the first fifth of a beat. If the conditions do not hold then, this cycle passes
    // without a duet.
    if (inDuet && duet < 0.2 && few && !partners && !previous && microphone === 0 && ready) this.#armedCycle = cycle
    return {
      beat,
      energy,
      motion: wishes.motion,
      still: false,
      voice: this.#listenToVoice(ms, beat, frame),
      accent: rhythm.accent,
      downbeat: rhythm.downbeat,
      microphone: demo ? 0 : microphone,
      style: current,
      ...(previous && { fading: { ...previous.clock, beat: previous.beat } }),
      blend,
      ...(partners && { partners }),
      ...(few && mayDance() && { duet }),
      ...(demo?.move && { move: demo.move }),
    }
  }

  #feel(now: number, ms: number, frame: DanceAudioFrame | null, audible: boolean, wishes: DanceWishes): number {
    if (frame && audible) {
      this.#heardAt = now
      this.#target = levelEnergy(frame.level)
    }
    // Before any sound was heard the time since is infinite, so the target is 0.
    const raw = this.#demo ? 1 : now - this.#heardAt <= ENERGY_HOLD_MS ? this.#target : 0
    this.#energy = smoothEnergy(this.#energy, raw * clampUnit(wishes.intensity), ms)
    // Applied after smoothing and not stored, so a change of motion works at once.
    return this.#energy * wishes.motion
  }

  #listenToVoice(ms: number, beat: number, frame: DanceAudioFrame | null): number {
    // A demonstration sings by itself, between 0.3 and 0.84; without a frame the voice fades out.
    const heard = this.#demo ? 0.3 + 0.54 * Math.abs(Math.sin(1.37 * Math.PI * beat)) : (frame?.character.vocal ?? 0)
    this.#voice = approach(this.#voice, clampUnit(heard), ms, 90)
    return this.#voice
  }
}
