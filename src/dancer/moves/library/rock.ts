/*
 * Five loud moves of four or eight beats, each with at least one jump. They share a pattern: a
 * plain key winds up or leaves the ground, and a snap on the accent lands or strikes. Each move
 * returns to its start pose by a copy with 'snap', which has to be asked for because `again`
 * clears the ease. The start poses themselves carry none, since no key comes before beat 0.
 */
import { again, type DanceMove, key, snap } from '@/dancer/moves/library/moveKeys'

/**
 * Spread into each key of the skank, so the weight of the footwork doesn't waver between strides
 * and hops.
 */
const step = { footwork: 0.8 }
/**
 * Left leg up on beats 0 and 2, right on 1 and 3, and a hop on each half beat between them with
 * jump 12, 14, 18 and 16. The copy at beat 4 follows a right leg, so the run goes on evenly into
 * the next round.
 */
const waspStart = key(0, [4, 8, 0.12], [1.2, 3.4, -4.2, -3], [-8, 4], { lLift: 22, lShin: 0.3, nod: 0.2, ...step })
/**
 * Each key of the solo names a turn between -0.2 and -0.38, so he stays half sideways throughout.
 * A key that left it out would swing him back towards the pose beneath.
 */
const soloStart = key(0, [-2, 10, -0.08], [4.2, 0.2, -1.8, 0.8], [-16, 16], { turnAngle: -0.2 })
/**
 * The strum is the right arm alone: its upper value goes from -7.2 at beat 1.4 to 0.4 at beat 2.
 * The second one has more room, from -7.8 at 5.2 to 0.8 at 6, and adds a jump of 30.
 */
const strumStart = key(0, [0, 8, 0], [4, 0.4, -1.4, 1.6], [-18, 18])
/**
 * The arms are the same in all nine keys of the pogo, so the jumping is done by hips and `jump`
 * alone.
 */
const glued = [-1.7, 0, 1.7, 0] as const
/**
 * The steps have their signs the other way round from the other starts here, left 12 and right
 * -12, and keep them through the move. The jumps on the half beats grow, 22, 28, 33, 38, and the
 * last landing before the repeat is this pose again.
 */
const candleStart = key(0, [0, 22, 0], glued, [12, -12], { nod: 0.16 })
/**
 * Both accents are prepared by a crouch: hipY is 21 at beat 1.2 and -1 at 2, then 27 at 5.2 and -2
 * at 6. The horns go down to 0.4 in the second crouch, so that there is something left to raise to
 * 1.
 */
const hornsStart = key(0, [0, 9, 0], [1.2, 2.2, -1.2, -2.2], [-16, 16])

export const rock = {
  // Fights off wasps, running.
  'punk-skank': {
    style: 'rock',
    durationBeats: 4,
    meter: 4,
    accentBeats: [0, 1, 2, 3],
    keys: [
      waspStart,
      key(0.5, [0, 2, 0], [2.6, 2.6, -2.6, -2.6], [-6, 6], { jump: 12, lLift: 8, rLift: 8, ...step }),
      snap(1, [-4, 9, -0.14], [4.6, 2.6, -1.2, -3.4], [-4, 8], { rLift: 22, rShin: -0.3, nod: 0.2, ...step }),
      key(1.5, [0, 2, 0], [2.6, 2.6, -2.6, -2.6], [-6, 6], { jump: 14, lLift: 8, rLift: 8, ...step }),
      snap(2, [6, 10, 0.2], [1, 3.6, -6.4, -0.6], [-12, 4], { lLift: 24, lShin: 0.3, nod: 0.3, ...step }),
      key(2.5, [0, 0, 0], [3, 2.6, -3, -2.6], [-6, 6], { jump: 18, lLift: 10, rLift: 10, ...step }),
      snap(3, [-8, 12, -0.24], [6.6, 0.4, -3.6, 2.2], [-4, 14], { rLift: 24, rShin: -0.3, nod: 0.34, ...step }),
      key(3.5, [0, 2, 0], [4.6, -1, -4.6, 1], [-6, 6], { jump: 16, lLift: 8, rLift: 8, ...step }),
      again(waspStart, 4, { ease: 'snap' }),
    ],
  },
  // The solo gets out of hand.
  'air-guitar': {
    style: 'rock',
    durationBeats: 8,
    meter: 4,
    accentBeats: [1, 3, 5, 6.5],
    keys: [
      soloStart,
      snap(1, [-5, 17, -0.16], [4, 0.3, -1.8, 3.6], [-16, 16], { nod: 0.4, turnAngle: -0.26 }),
      key(2, [-2, 9, -0.06], [4.4, 0.2, -2.2, 0.4], [-16, 16], { turnAngle: -0.24 }),
      snap(3, [-8, 19, -0.22], [3.8, 0.3, -1.8, 3.8], [-16, 16], { nod: 0.5, turnAngle: -0.3 }),
      key(4, [0, 6, 0.06], [5, 0, -2.4, 0.4], [-16, 16], { turnAngle: -0.3 }),
      snap(5, [10, 13, 0.28], [6, -0.3, -1.6, 3.6], [-24, 12], { lLift: 18, nod: -0.2, turnAngle: -0.38 }),
      key(5.8, [0, 27, -0.06], [3.4, 0.4, -2.6, 0], [-20, 18], { nod: 0.3, turnAngle: -0.3 }),
      snap(6.5, [4, -2, 0.16], [5.2, 0, -1.6, 3.8], [-28, 26], {
        jump: 34,
        lLift: 12,
        rLift: 20,
        nod: -0.14,
        turnAngle: -0.3,
      }),
      again(soloStart, 8, { ease: 'snap' }),
    ],
  },
  // Winds up for two beats; the chord nearly knocks him over.
  'windmill-strum': {
    style: 'rock',
    durationBeats: 8,
    meter: 4,
    accentBeats: [2, 6],
    keys: [
      strumStart,
      key(1.4, [-10, 4, -0.2], [3, 0.4, -7.2, 0.2], [-18, 18], { nod: -0.14 }),
      snap(2, [10, 25, 0.24], [4.6, 0.4, 0.4, 0.4], [-18, 18], { nod: 0.56 }),
      key(3.6, [0, 7, 0], [4, 0.4, -2.4, -1], [-18, 18]),
      key(5.2, [-14, 15, -0.28], [2.6, 0.4, -7.8, 0.6], [-18, 18], { nod: -0.2 }),
      snap(6, [14, 2, 0.28], [5.4, 0.4, 0.8, 0.4], [-18, 18], { jump: 30, nod: 0.6 }),
      again(strumStart, 8, { ease: 'snap' }),
    ],
  },
  // A candle with a grudge against the ceiling.
  'punk-pogo': {
    style: 'rock',
    durationBeats: 4,
    meter: 4,
    accentBeats: [0, 1, 2, 3],
    keys: [
      candleStart,
      key(0.5, [0, -3, 0.05], glued, [12, -12], { jump: 22 }),
      snap(1, [0, 22, 0], glued, [12, -12], { nod: 0.16 }),
      key(1.5, [0, -3, -0.07], glued, [12, -12], { jump: 28 }),
      snap(2, [0, 24, 0], glued, [12, -12], { nod: 0.2 }),
      key(2.5, [0, -3, 0.09], glued, [12, -12], { jump: 33 }),
      snap(3, [0, 29, 0], glued, [12, -12], { nod: 0.24 }),
      key(3.5, [0, 4, -0.12], glued, [12, -12], { jump: 38, lLift: 18, rLift: 14, nod: 0.6 }),
      again(candleStart, 4, { ease: 'snap' }),
    ],
  },
  // Presents his horns like a fisherman his catch.
  'double-horns': {
    style: 'rock',
    durationBeats: 8,
    meter: 4,
    accentBeats: [2, 6],
    keys: [
      hornsStart,
      key(1.2, [4, 21, 0.06], [0.4, -2, -0.4, 2], [-16, 16], { nod: 0.4 }),
      snap(2, [-7, -1, -0.12], [6.4, 0.4, -5, -2], [-16, 16], { lHorns: 1, rHorns: 1, nod: -0.2 }),
      key(3.4, [7, 8, 0.14], [5.4, 1.6, -6, -0.8], [-16, 16], { lHorns: 0.9, rHorns: 0.9, nod: 0.5 }),
      key(5.2, [0, 27, 0], [1.4, 3, -1.4, -3], [-16, 16], { lHorns: 0.4, rHorns: 0.4, nod: 0.5 }),
      snap(6, [6, -2, 0.1], [4.8, 2, -6.6, -0.2], [-22, 22], { jump: 30, lHorns: 1, rHorns: 1, nod: -0.16 }),
      again(hornsStart, 8, { ease: 'snap' }),
    ],
  },
} as const satisfies Record<string, DanceMove>
