/*
 * Turns one moment and a layout into the list of figures to paint. Each place first gets a dance
 * of its own from the style, a set move or the resting pose. While there are partners, that dance
 * is blended with a shared phrase and the place shifts towards the neighbour. In a duet the dancer
 * in the middle is then replaced by two figures, built on the result so far. No state is kept
 * between calls.
 */
import { duetScene } from '@/dancer/choreography/duetScene'
import { partnerPose } from '@/dancer/choreography/partnerPose'
import { dancerMoveBeat, sequencedPose } from '@/dancer/choreography/sequencedPose'
import type { DanceMoment, StyleClockEntry } from '@/dancer/danceMoment'
import { type DanceFace, danceFace, lerpFace } from '@/dancer/figure/danceFace'
import type { Figure } from '@/dancer/figure/drawFigure'
import type { HandTarget } from '@/dancer/figure/limbs'
import { dancePose } from '@/dancer/moves/danceMoves'
import { blendPoses, type DancePose } from '@/dancer/moves/dancePose'
import { clampUnit } from '@/dancer/moves/easing'
import type { Place, StageLayout } from '@/dancer/stage/stageLayout'

interface Danced {
  pose: DancePose
  face: DanceFace
}

/** Keeps blinks and mouths apart. */
const LAG = 0.019

/** What dancer `k` does in one style. */
function dancedStyle(entry: StyleClockEntry, beat: number, { energy, voice }: DanceMoment, k: number): Danced {
  const own = dancerMoveBeat(entry, beat, k)
  return {
    pose: sequencedPose(own, energy, entry.style, entry.stuntEnergy),
    face: danceFace(entry.style, own + LAG * k, energy, voice),
  }
}

function danced(moment: DanceMoment, k: number): Danced {
  const { beat, energy, style, fading, blend, move, still, accent, voice, microphone, downbeat } = moment
  const { pose: own, face: ownFace } = dancedStyle(style, beat, moment, k)
  // Stillness wins over a set move, and a move over the style. The resting pose takes fixed
  // arguments, so the beat does not stir it.
  let pose = still ? dancePose(0.35, 0) : move ? dancePose(beat, energy, move) : own
  let face = ownFace
  // The old style runs on its own beat while it fades: at a blend of 0.25 it still weighs 0.75.
  // Resting and set poses do not come from the style, so there is nothing to fade.
  if (fading && !still && !move) {
    const before = dancedStyle(fading, fading.beat, moment, k)
    pose = blendPoses([
      { pose: before.pose, weight: 1 - blend },
      { pose, weight: blend },
    ])
    face = lerpFace(before.face, face, blend)
  }
  // Full from half the energy on. At an energy of 0.25 it is 0.5, which lifts the microphone to
  // 0.47 at most.
  const awake = clampUnit(2 * energy)
  pose.mic = Math.max(pose.mic, 0.94 * microphone * awake)
  pose.hipY -= downbeat * energy * 2.8
  face.opening += accent * voice * awake * 1.6
  return { pose, face }
}

/** Neighbours step towards each other and touch; whoever is left over dances the same alone. */
function withPartner(
  { pose, face }: Danced,
  { partners, energy, voice }: DanceMoment & { partners: NonNullable<DanceMoment['partners']> },
  place: Place,
  columnWidth: number,
  k: number,
): Danced & { place: Place; hand?: HandTarget } {
  const { seat, row, unit } = place
  // An odd seat has its partner on the left, an even one needs somebody on the right: in a row of
  // three, seats 0 and 1 pair up and seat 2 is left over.
  const paired = seat % 2 === 1 || seat + 1 < row
  const side = (paired ? seat : k) % 2 === 0 ? 1 : -1
  const phrase = partnerPose(partners.phase, partners.style, partners.meter, side, energy, paired)
  if (phrase.weight <= 0) return { pose, face, place }
  const shared = {
    pose: blendPoses([
      { pose, weight: 1 - phrase.weight },
      { pose: phrase.pose, weight: phrase.weight },
    ]),
    face: lerpFace(face, danceFace(partners.style, phrase.phase, energy, voice), phrase.weight),
  }
  if (!paired) return { ...shared, place }
  const middle = place.x + (side * columnWidth) / 2
  const near = Math.min(columnWidth, 126 * unit)
  // At full approach the two stand `near` apart. With columns of 300 and a unit of 1, each steps
  // (300 - 126) / 2 = 87 towards the other.
  const x = place.x + (side * (columnWidth - near) * phrase.approach) / 2
  // The way from the body to the meeting point, in units of the figure. The sway of the pose is
  // taken off because it moves the body as well; otherwise the two hands would miss each other.
  const reach = (middle - x - shared.pose.travel * place.travel) / unit
  return {
    ...shared,
    place: { ...place, x },
    ...(phrase.contact > 0 && {
      hand: { amount: phrase.contact, side, x: 110 + reach, y: phrase.handY + shared.pose.jump },
    }),
  }
}

/** The dancer in the middle and the guest, who both shrink to fit. */
function duet(own: Danced, moment: DanceMoment, place: Place, label: string, alone: boolean, k: number): Figure[] {
  const { duet: beat = 0, energy, voice } = moment
  const scene = duetScene(beat, own.pose)
  // With the guest fully there the figures shrink to 0.61 of their size; a dancer who has the
  // stage alone only to 0.94.
  const unit = place.unit * (1 - scene.ensemble * (alone ? 0.06 : 0.39))
  const step = 62 * unit
  const centre = place.x + scene.position * step
  const [leadX, guestX] = [centre + scene.leadOffset * step, centre + scene.guestOffset * step]
  const middle = (leadX + guestX) / 2
  const hand = (x: number) => ({ amount: scene.joined, x: 110 + (middle - x) / unit })
  const guestFace = danceFace('salsa', dancerMoveBeat(moment.style, moment.beat, k) + 0.35, energy, 0.24 * voice)
  guestFace.opening += 6 * scene.kiss
  guestFace.mouthWidth *= 1 - 0.67 * scene.kiss
  return [
    { pose: scene.lead, face: own.face, slot: { ...place, x: leadX, unit }, label, hand: hand(leadX) },
    {
      pose: scene.guest,
      face: guestFace,
      slot: { ...place, x: guestX, unit },
      guest: scene.guestOpacity,
      hand: hand(guestX),
    },
  ]
}

/** Everybody at one moment, in the order in which they are drawn. */
export function figuresAt(
  moment: DanceMoment,
  { places, columnWidth }: StageLayout,
  names: readonly string[],
): Figure[] {
  const { partners } = moment
  return places.flatMap((place, k): Figure[] => {
    const own = danced(moment, k)
    const label = names[k] ?? ''
    const { place: slot, ...figure } = partners
      ? withPartner(own, { ...moment, partners }, place, columnWidth, k)
      : { ...own, place }
    // Compared with undefined because a duet may be at beat 0. Of three dancers index 1 is chosen,
    // of four index 2. The duet uses only pose and face, so a hand held out to a partner is
    // dropped in favour of its own.
    if (moment.duet !== undefined && k === Math.floor(places.length / 2))
      return duet(figure, moment, slot, label, places.length === 1, k)
    return [{ ...figure, slot, label }]
  })
}
