import { type DancePose, NEUTRAL_POSE } from '@/dancer/moves/dancePose'
import { clampUnit, smootherStep, wrap } from '@/dancer/moves/easing'
import type { ComputedMove } from '@/dancer/moves/moveName'

const { PI, cos, sin } = Math

/** One foot: how far out it is, and how high, both 0 to 1. */
interface FootStep {
  reach: number
  lift: number
}

/** What the computed moves are made of at one moment. */
export interface Sway {
  /** Beats in a round of 24. */
  t: number
  /** Beats in a block of 8. */
  m: number
  energy: number
  stuntEnergy: number
  /** 0 on each beat, 1 between two. */
  pulse: number
  /** 0 on even beats, 1 on odd ones. */
  pulse2: number
  /** The same over four beats. */
  pulse4: number
  /** From side to side and back, in 2, 4 and 8 beats. */
  sway2: number
  sway4: number
  sway8: number
  left: FootStep
  right: FootStep
}

/** A foot goes out, comes back and rests, in four beats. */
export function stepPhase(beat: number, offset: number): FootStep {
  const n = wrap(beat + offset, 4)
  const out = smootherStep(n / 0.85)
  const back = smootherStep((n - 1.1) / 0.9)
  return { reach: out - back, lift: 4 * out * (1 - out) + 4 * back * (1 - back) }
}

export function swayAt(beat: number, energy: number, stuntEnergy: number): Sway {
  const t = wrap(beat, 24)
  return {
    t,
    m: t % 8,
    energy: clampUnit(energy),
    stuntEnergy: Number.isFinite(stuntEnergy) ? stuntEnergy : 0,
    pulse: 0.5 - 0.5 * cos(2 * PI * t),
    pulse2: 0.5 - 0.5 * cos(PI * t),
    pulse4: 0.5 - 0.5 * cos((PI * t) / 2),
    sway2: sin(PI * t),
    sway4: sin((PI * t) / 2),
    sway8: sin((PI * t) / 4),
    left: stepPhase(t, 2),
    right: stepPhase(t, 0),
  }
}

type Arms = Pick<DancePose, 'lUpper' | 'lFore' | 'rUpper' | 'rFore'>

/** Pumping, one after the other, one up. */
function armPattern(pattern: number, { pulse, pulse4, sway2 }: Sway): Arms {
  if (pattern === 0)
    return {
      lUpper: 0.5 + 0.35 * pulse,
      lFore: 1.9 - 0.5 * pulse,
      rUpper: -0.5 - 0.35 * pulse,
      rFore: -1.9 + 0.5 * pulse,
    }
  if (pattern === 1)
    return {
      lUpper: 0.4 + 2 * pulse4,
      lFore: 0.6 - 0.4 * pulse4,
      rUpper: -0.4 - 2 * (1 - pulse4),
      rFore: -0.6 + 0.4 * (1 - pulse4),
    }
  return { lUpper: 0.9, lFore: 1.9, rUpper: -2.3 - 0.35 * pulse, rFore: -0.25 + 0.15 * sway2 }
}

/** One pattern for each block of 8 beats; the last two lead into the next. */
function baseArms(sway: Sway, scale: number): Arms {
  const block = Math.floor(sway.t / 8)
  const now = armPattern(block, sway)
  const next = armPattern((block + 1) % 3, sway)
  const done = smootherStep((sway.m - 6) / 2)
  const arm = (channel: keyof Arms) => (now[channel] * (1 - done) + next[channel] * done) * scale
  return { lUpper: arm('lUpper'), lFore: arm('lFore'), rUpper: arm('rUpper'), rFore: arm('rFore') }
}

const strides: Partial<Record<ComputedMove, number>> = { glide: 19, groove: 12, lock: 7 }

/** The step from which every computed move starts. Only three moves take steps here, "nod" hardly moves its body. */
export function baseSway(sway: Sway, move: ComputedMove | undefined): DancePose {
  const { t, energy, pulse, pulse2, sway4, left, right } = sway
  const nods = move === 'nod'
  const bounces = move === 'bounce'
  const body = nods ? 0.14 * energy : energy
  const stride = ((move && strides[move]) ?? 0) * energy
  const shin = (0.6 * pulse + (bounces ? 0.22 * pulse2 : 0)) * body
  return {
    ...NEUTRAL_POSE,
    hipX: sway4 * (bounces ? 4.5 : 7) * body,
    hipY: (bounces ? 2 + 3 * pulse - 9 * pulse2 ** 2 : 2.5 + 5.5 * pulse) * body,
    lean: -0.08 * sway4 * body,
    head: sin(2 * PI * (t - 0.18)) * (nods ? 0.2 : 0.14) * energy,
    nod: (nods ? 0.33 * (1 - pulse) ** 2 : 0.13 * pulse) * energy,
    lShin: -shin,
    rShin: shin,
    ...baseArms(sway, nods ? 0.09 * energy : energy),
    lStep: -left.reach * stride,
    rStep: right.reach * stride,
    lLift: bounces ? 9 * pulse2 ** 2 * energy : left.lift * stride * 0.34,
    rLift: bounces ? 9 * pulse2 ** 2 * energy : right.lift * stride * 0.34,
    glow: 0.55 + 0.45 * (1 - pulse) * energy,
    travel: 0.35 * sin((2 * PI * t) / 12) * energy,
  }
}
