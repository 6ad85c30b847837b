/*
 * Works out a pose from formulas, for any beat. `computedPose` gathers the rhythm of the moment
 * into one `Sway`, has `baseSway` build a fresh pose from it, and hands both to the entry in
 * `computedMoves`, which changes that pose in place. Some moves replace channels through `shaped`,
 * others add to what the base sway left there through `add`; a channel that a move doesn't touch
 * keeps swaying. No state is kept here between calls. Energy belongs in each value once: `shaped`
 * multiplies it in, while callers of `add` pass it as the scale.
 */
import { setFields } from '@/core/setFields'
import { sampleArmDance } from '@/dancer/moves/armDances'
import { baseSway, type Sway, stepPhase, swayAt } from '@/dancer/moves/baseSway'
import { type DancePose, type DancerChannel, setTurn } from '@/dancer/moves/dancePose'
import { beatWindow, smootherStep } from '@/dancer/moves/easing'
import { applyMoonwalk, applySideGlide } from '@/dancer/moves/glides'
import type { ComputedMove } from '@/dancer/moves/moveName'

const { PI, abs, cos, max, sin } = Math

/**
 * Turn and flip are left out on purpose: they are pairs of cosine and sine, and scaling or adding
 * to them one by one would break the pair.
 */
type Shape = Partial<Record<DancerChannel, number>>
/** Changes the base sway, which already has the pose's own values. */
type Move = (pose: DancePose, sway: Sway) => void

/** A move whose fields all grow with the energy. */
const shaped =
  (shapeAt: (sway: Sway) => Shape): Move =>
  (pose, sway) => {
    const shape = shapeAt(sway)
    // Replaces the base value, it doesn't add to it. At energy 0 the channels named by the shape
    // therefore end at 0, whatever constant the formula holds.
    for (const channel of Object.keys(shape) as DancerChannel[]) pose[channel] = shape[channel]! * sway.energy
  }

function add(pose: DancePose, scale: number, more: Shape): void {
  for (const channel of Object.keys(more) as DancerChannel[]) pose[channel] += more[channel]! * scale
}

/** Turns with the dance, and then takes its shape. */
const turning =
  (angleAt: (sway: Sway) => number, move: Move): Move =>
  (pose, sway) => {
    // The angle is scaled, not its cosine and sine, so the pair keeps length 1. Shapes have no
    // turn fields, so the move that follows can't undo this through `shaped` or `add`.
    setTurn(pose, angleAt(sway) * sway.energy)
    move(pose, sway)
  }

/**
 * The three blocks of a round give 1, -1, 1: beat 10 is in block 1 and gives -1. The side
 * therefore stays the same from the last block into the next round.
 */
const pivotSide = ({ t }: Sway) => (Math.floor(t / 8) % 2 === 0 ? 1 : -1)

const pivot: Move = (pose, sway) => {
  const { m, pulse, stuntEnergy } = sway
  const side = pivotSide(sway)
  // Rises from 0.6 to 1.35, holds, and is back at 0 by 5.6, so the side can change unseen at the
  // block's end.
  const out = beatWindow(m, 0.6, 5.6, 0.75)
  // One whole turn from beat 1 to beat 5. It isn't scaled by energy, because only a full 2 * PI
  // ends facing the viewer again; a part of it would jump back when the next block starts.
  if (stuntEnergy >= 0.38) setTurn(pose, side * 2 * PI * smootherStep((m - 1) / 4))
  shaped(() => ({
    hipX: 9 * side * out,
    hipY: 2.2 + 2.5 * out,
    lean: 0.1 * side * out,
    rStep: 15 * side * out,
    rLift: out * (3 + 4 * pulse),
    lUpper: 1 + 0.8 * out,
    rUpper: -1 - 0.8 * out,
    lFore: 1.3 - 0.7 * out,
    rFore: -1.3 + 0.7 * out,
  }))(pose, sway)
}

/** Left, then right, within a block. */
function pointing({ m }: Sway) {
  // The two windows don't overlap: left is over at 3.1 and right begins at 3.65, so `side` passes
  // through 0 on its way from 1 to -1.
  const left = beatWindow(m, 0.65, 3.1, 0.55)
  const right = beatWindow(m, 3.65, 6.5, 0.55)
  return { left, right, side: left - right }
}

const gravityLean: Move = (pose, { m, energy }) => {
  // Leans in until beat 2.05, stays until 4.45 and is upright at 5.9. The second factor is already
  // 1 at energy 0.46, so the full angle doesn't need full energy.
  const lean = beatWindow(m, 0.6, 5.9, 1.45) * smootherStep(energy / 0.46)
  setFields(pose, {
    travel: 0,
    hipX: 46 * lean,
    hipY: 3 * lean,
    lean: 0.61 * lean,
    nod: 0.14 * lean,
    lLift: 0,
    rLift: 0,
    lStep: 0,
    rStep: 0,
    footwork: lean,
    lUpper: 4.8 * lean,
    rUpper: -2.3 * lean,
    lFore: 0.7 * lean,
    rFore: -2.7 * lean,
  } satisfies Shape)
}

/** Without the energy for a somersault it is a jump with drawn-up knees. */
const somersault =
  (way: 1 | -1, turn: number): Move =>
  (pose, { m, energy, stuntEnergy }) => {
    // Runs from 0 at beat 0.65 to 1 at beat 4.45 and then stays there, so the landing lasts for
    // the rest of the block.
    const done = smootherStep((m - 0.65) / 3.8)
    // 0 at take-off and landing, 1 halfway, at beat 2.55. Whatever is multiplied by it is gone
    // again when the feet are down.
    const arc = sin(PI * done)
    const over = stuntEnergy >= 0.5
    const force = over ? stuntEnergy : energy
    if (over) {
      // A full circle, so the flip ends at (1, 0), upright as it began. `way` only mirrors the
      // sine, which reverses the direction.
      pose.flipX = cos(2 * PI * done)
      pose.flipY = way * sin(2 * PI * done)
      setTurn(pose, ((turn * PI) / 2) * arc)
    }
    // At full force a somersault rises 35 + 50 = 85; a plain jump at energy 0.4 rises only 14.
    pose.jump = arc * (35 * force + (over ? 50 : 0))
    add(pose, force, { lLift: 17 * arc, rLift: 17 * arc, lFore: -3 * arc, rFore: 3 * arc })
    // Goes one way in the first half of the jump and the other way in the second, and adds nothing
    // once it has landed.
    pose.travel += 0.28 * sin(2 * PI * done) * force
  }

function holdMicrophone(pose: DancePose, { m, energy }: Sway): void {
  // Up for nearly the whole block and down at both of its ends, so a change of move between blocks
  // doesn't meet a raised microphone.
  pose.mic = beatWindow(m, 0.3, 7.65, 0.65) * energy
  pose.confidence = beatWindow(m, 3.2, 4.9, 0.28) * energy
}

const robotSteps =
  (arms: 'armWave' | 'robotArms'): Move =>
  (pose, { t, m, energy, left, right }) => {
    // Writes arms, nod and head outright. Both arm dances repeat after 2 or 4 beats, which divide
    // 24, so `t` may wrap without a jump.
    sampleArmDance(pose, arms, t, energy)
    // The signs are the reverse of those in `baseSway`: each foot steps inwards across the body,
    // not outwards.
    add(pose, energy, { lStep: 11 * left.reach, rStep: -11 * right.reach })
    pose.confidence = beatWindow(m, 3, 5, 0.4) * energy
  }

const salsaSteps: Move = (pose, { energy, sway4, left, right }) => {
  // Both feet go the same way: with the left fully out they get 23 and 5, with the right fully out
  // -5 and -23.
  add(pose, energy, {
    hipX: 15 * sway4,
    lStep: 23 * left.reach - 5 * right.reach,
    rStep: -(23 * right.reach - 5 * left.reach),
    lLift: 7 * left.lift,
    rLift: 7 * right.lift,
    lUpper: 2 + 2.1 * sway4,
    rUpper: -2 + 2.1 * sway4,
  })
  // Multiplied without energy, because the base sway has already put it into `travel`.
  pose.travel *= 1.6
}

const waltzSteps = shaped(({ t }) => {
  // One rise for each bar of three beats: `hipY` goes from 6 to -3 in the middle of the bar and
  // back, and a smaller value stands higher.
  const rise = 0.5 - 0.5 * cos((2 * PI * (t % 3)) / 3)
  // Half a circle for each bar, so the steps repeat after six beats. The 2.1 below puts the right
  // foot about two beats ahead of the left.
  const turn = (PI * t) / 3
  return {
    hipY: 6 - 9 * rise,
    lStep: 16 * sin(turn),
    rStep: 16 * sin(turn + 2.1),
    lUpper: 2.7 + 1.6 * rise,
    rUpper: -2.7 - 1.6 * rise,
    lean: 0.19 * sin(turn),
  }
})

/** Most of a block, for gestures that are held. */
const held = ({ m }: Sway) => beatWindow(m, 0.35, 6.25, 0.8)

/**
 * `undefined` marks a known move that is the base sway itself; `baseSway` still treats those names
 * differently. Entries made by `shaped` return plain values for full energy and must not multiply
 * by it again.
 */
export const computedMoves = {
  groove: undefined,
  nod: undefined,
  bounce: undefined,
  glide: shaped(({ pulse, sway2, sway4 }) => ({
    hipX: 10 * sway4,
    hipY: 5 + 2.5 * pulse - 3.5 * abs(sway4) ** 3,
    lean: -0.14 * sway4,
    lUpper: 0.65 - 0.8 * sway4,
    rUpper: -0.65 - 0.8 * sway4,
    lFore: 1.1 + 0.42 * sway2,
    rFore: -1.1 + 0.42 * sway2,
  })),
  wave(pose, sway) {
    // Sets the body only; the arm dance then fills arms, nod and head, so the two don't overwrite
    // each other.
    shaped(({ pulse, sway4 }) => ({ hipY: 3 + 1.8 * pulse, lean: 0.1 * sway4 }))(pose, sway)
    sampleArmDance(pose, 'armWave', sway.t, sway.energy)
  },
  lock: shaped(({ pulse, sway2, sway4 }) => {
    // 1 on the beat, 0.125 a quarter beat later and 0 halfway: the cube makes the arms snap into
    // place and let go quickly.
    const hit = (1 - pulse) ** 3
    return {
      hipX: 2.4 * sway2,
      hipY: 2 * pulse,
      lean: sway2 * (0.06 + 0.12 * hit),
      lUpper: 0.62 + hit * (0.6 + 0.45 * sway4),
      rUpper: -0.62 - hit * (0.6 - 0.45 * sway4),
      lFore: 1.3 - 0.85 * hit,
      rFore: -1.3 + 0.85 * hit,
    }
  }),
  pivot,
  kick: shaped(({ t, pulse }) => {
    // Each kick is whole for less than half a beat, and the right one follows two beats after the
    // left.
    const left = beatWindow(t % 4, 0.3, 1.45)
    const right = beatWindow(t % 4, 2.3, 3.45)
    const side = left - right
    return {
      hipX: -6 * side,
      hipY: 2.8 + 2.4 * pulse,
      lean: -0.23 * side,
      lStep: -24 * left,
      rStep: 24 * right,
      lLift: 21 * left,
      rLift: 21 * right,
      lUpper: 1.7 + 0.9 * side,
      rUpper: -1.7 + 0.9 * side,
    }
  }),
  stomp: shaped(({ pulse, sway2, sway4, left, right }) => ({
    hipX: 5 * sway4,
    hipY: 2 + 8 * (1 - pulse) ** 3,
    lean: 0.13 * sway2,
    nod: 0.46 * pulse - 0.08,
    lStep: -12 * left.reach,
    rStep: 12 * right.reach,
    lLift: 15 * left.lift,
    rLift: 15 * right.lift,
    lUpper: 0.9 + 1.3 * pulse,
    rUpper: -0.9 - 1.3 * pulse,
    lFore: 1.5 - 0.65 * pulse,
    rFore: -1.5 + 0.65 * pulse,
  })),
  horns: shaped(({ m, energy, pulse }) => {
    const left = beatWindow(m, 0.45, 3.4, 0.7)
    const right = beatWindow(m, 3.45, 6.55, 0.7)
    // Dividing by energy cancels the multiplication in `shaped`: at 0.76 the two give exactly 1.
    // With no energy, `|| 1` avoids 0 / 0, which would put NaN into the pose.
    const sign = smootherStep((energy - 0.34) / 0.42) / (energy || 1) // the sign is whole long before the energy is
    return {
      hipX: 6 * (left - right),
      hipY: 3 + 4 * pulse,
      lean: 0.14 * (right - left),
      nod: -0.06 + 0.3 * pulse,
      lUpper: 0.9 + left * (2.5 + 0.17 * pulse),
      rUpper: -0.9 - right * (2.5 + 0.17 * pulse),
      lFore: 0.7 + 1.35 * left,
      rFore: -0.7 - 1.35 * right,
      lHorns: left * sign,
      rHorns: right * sign,
    }
  }),
  punch: shaped(({ pulse, sway2 }) => {
    // `sway2` is positive in even beats and negative in odd ones, so the arms take turns and one
    // is always at rest.
    const left = max(0, sway2) ** 2
    const right = max(0, -sway2) ** 2
    return {
      hipX: 8 * (left - right),
      lean: 0.21 * (right - left),
      nod: 0.29 * pulse,
      lUpper: 0.85 + 2.25 * left,
      rUpper: -0.85 - 2.25 * right,
      lFore: 1.65 - 1.55 * left,
      rFore: -1.65 + 1.55 * right,
    }
  }),
  conduct: shaped(({ t, pulse4, sway8 }) => {
    const first = sin((PI * t) / 2 - 0.25)
    // The same swing as `first`, 0.7 radians or nearly half a beat later. Each arm uses one for
    // its upper part and the other for its forearm, which keeps them from moving as one piece.
    const second = sin((PI * t) / 2 - 0.95)
    return {
      hipY: 3 + 2.4 * (1 - pulse4),
      hipX: 8 * sway8,
      lean: -0.13 * sway8,
      head: 0.13 * first,
      nod: 0.11 + 0.12 * second,
      lUpper: 1.8 + 0.8 * first,
      rUpper: -1.8 + 0.65 * second,
      lFore: 1.3 + 0.6 * second,
      rFore: -1.3 + 0.55 * first,
    }
  }),
  sweep: shaped(({ sway4, sway8, left, right }) => ({
    hipX: 13 * sway8,
    hipY: 4 - 2.5 * abs(sway8),
    lean: -0.18 * sway8,
    head: 0.18 * sway8,
    lUpper: 1.8 + 1.15 * sway8,
    rUpper: -1.8 + 1.15 * sway8,
    lFore: 1.4 + 0.5 * sway4,
    rFore: -1.4 + 0.5 * sway4,
    lStep: -14 * left.reach,
    rStep: 14 * right.reach,
    lLift: 5 * left.lift,
    rLift: 5 * right.lift,
  })),
  float: turning(
    ({ sway8 }) => 0.38 * sway8,
    shaped(({ pulse4, sway4, sway8 }) => ({
      hipX: 10 * sway8,
      hipY: 2.6 + 2.1 * pulse4,
      lean: 0.12 * sway8,
      nod: 0.11 * pulse4,
      lUpper: 1.6 + 0.65 * sway4,
      rUpper: -1.6 + 0.65 * sway4,
      lFore: 0.6 - 0.3 * sway8,
      rFore: -0.6 - 0.3 * sway8,
    })),
  ),
  pocket: shaped(({ t, sway2, sway8 }) => {
    // Peaks 0.09 of a beat after the beat, and the square narrows the peak. Hips and nod both use
    // it, so they drop together.
    const late = (0.5 + 0.5 * cos(2 * PI * (t - 0.09))) ** 2
    return {
      hipX: 5 * sway2,
      hipY: 4 + 4.8 * late,
      lean: 0.14 * sway2,
      head: 0.15 * sway8,
      nod: -0.06 + 0.43 * late,
      lUpper: 0.85 + 0.45 * sway2,
      rUpper: -0.85 + 0.45 * sway2,
      lFore: 1.65 + 0.3 * late,
      rFore: -1.65 - 0.3 * late,
    }
  }),
  shuffle: shaped(({ t, pulse4, sway2 }) => {
    // Doubled time: the four-beat step cycle takes two beats here, with the feet one beat apart.
    const left = stepPhase(2 * t, 2)
    const right = stepPhase(2 * t, 0)
    return {
      hipX: 8 * (right.reach - left.reach),
      hipY: 3.6 + 2 * pulse4,
      lean: -0.1 * sway2,
      lStep: -19 * left.reach,
      rStep: 19 * right.reach,
      lLift: 7 * left.lift,
      rLift: 7 * right.lift,
      lUpper: 0.65 + 0.67 * sway2,
      rUpper: -0.65 + 0.67 * sway2,
    }
  }),
  point: turning(
    (sway) => 0.46 * pointing(sway).side,
    shaped((sway) => {
      // Worked out a second time from the same `m`, so the shape agrees with the angle given to
      // `turning`.
      const { left, right, side } = pointing(sway)
      return {
        hipX: 9 * side,
        lean: 0.13 * side,
        head: -0.16 * side,
        lUpper: 1 + 2.3 * left,
        rUpper: -1 - 2.3 * right,
        lFore: 1.7 - 1.55 * left,
        rFore: -1.7 + 1.55 * right,
      }
    }),
  ),
  shadow(pose, sway) {
    // Dims what the base sway set, from 0.55 to 0.44 at energy 0; the shape below has no `glow`
    // that would replace it.
    pose.glow *= 0.8
    setTurn(pose, 0.44 * sway.sway8 * sway.energy)
    shaped(({ pulse4, sway4, sway8 }) => ({
      hipX: 9 * sway8,
      hipY: 4.7 + 2 * pulse4,
      lean: -0.2 * sway8,
      head: -0.11 * sway8,
      nod: 0.1 + 0.11 * pulse4,
      lUpper: 0.75 + 0.58 * sway8,
      rUpper: -0.75 + 0.58 * sway8,
      lFore: 1.1 + 0.23 * sway4,
      rFore: -1.1 + 0.23 * sway4,
    }))(pose, sway)
  },
  reach: shaped(({ m }) => {
    // The arms reach in turn, left until 3.8 and right from 3.9. Either one lifts the hips, since
    // `hipY` falls from 4 to 2.3.
    const left = beatWindow(m, 0.6, 3.8, 1.1)
    const right = beatWindow(m, 3.9, 6.9, 1.1)
    return {
      hipX: 8.5 * (left - right),
      hipY: 4 - 1.7 * (left + right),
      lean: 0.21 * (left - right),
      lUpper: 0.8 + 2.15 * left,
      rUpper: -0.8 - 2.15 * right,
      lFore: 0.65 + 0.65 * left,
      rFore: -0.65 - 0.65 * right,
    }
  }),
  moonwalk: (pose, { m, energy }) => applyMoonwalk(pose, m, energy),
  'side-glide': (pose, { m, energy }) => applySideGlide(pose, m, energy),
  'gravity-lean': gravityLean,
  frontflip: somersault(1, 0.77),
  backflip: somersault(-1, -0.91),
  cipher(pose, sway) {
    // Replaces arms, nod and head; the microphone has channels of its own, so it can follow in
    // either order.
    sampleArmDance(pose, 'rapSwagNod', sway.t, sway.energy)
    holdMicrophone(pose, sway)
    pose.travel *= 0.82
  },
  sing(pose, sway) {
    const { t, energy } = sway
    // Nods on the beat and is still from a quarter beat after it to a quarter before the next. It
    // replaces the base nod, which peaks between beats.
    pose.nod = max(0, cos(2 * PI * t)) ** 3 * 0.47 * energy
    add(pose, energy, { lUpper: 3.8 * sin(PI * t), lFore: 1.9 * sin(2 * PI * t) })
    holdMicrophone(pose, sway)
    pose.travel *= 1.3
  },
  'electro-cross': robotSteps('armWave'),
  'electro-lock': robotSteps('robotArms'),
  'salsa-basic': salsaSteps,
  'salsa-cross': turning(({ sway4 }) => 0.8 * sway4, salsaSteps),
  'waltz-box': waltzSteps,
  'waltz-turn': turning(({ t }) => 0.9 * sin((PI * t) / 3), waltzSteps),
  'slide-turn'(pose, sway) {
    const { m, energy, sway8 } = sway
    const hold = held(sway)
    // The cosine takes the right forearm from one side at beat 0 to the other at beat 4 and back,
    // but only as far as `hold` lets it.
    add(pose, energy, { travel: 0.55 * sway8, lUpper: 3.4 * hold, rFore: 2.2 * hold * cos((PI * m) / 4) })
    setTurn(pose, 1.3 * hold * energy)
  },
  salute(pose, sway) {
    // Up by beat 1.15 and released from 5.45, so the added arm angles are gone before the block
    // ends.
    const hold = held(sway)
    add(pose, sway.energy, { rUpper: -7 * hold, rFore: -4 * hold })
    pose.confidence = hold * sway.energy
  },
  'slow-bow': (pose, sway) => add(pose, held(sway) * sway.energy, { lean: 0.38, nod: 0.45, hipY: 10 }),
} satisfies Record<string, Move | undefined>

/** A name that nobody knows sways along without steps. */
export function computedPose(beat: number, energy: number, move: string, stuntEnergy: number): DancePose {
  // `hasOwn` keeps inherited names such as "toString" from counting as moves. "groove" passes
  // although its entry is `undefined`, and so gets its stride from `baseSway`.
  const known = Object.hasOwn(computedMoves, move) ? (move as ComputedMove) : undefined
  const sway = swayAt(beat, energy, stuntEnergy)
  const pose = baseSway(sway, known)
  // Must come after the base sway: `add` and the `*=` lines build on the values it left.
  if (known) computedMoves[known]?.(pose, sway)
  return pose
}
