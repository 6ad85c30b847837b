import { dancePose } from '@/dancer/moves/danceMoves'
import { blendPoses, type DancePose } from '@/dancer/moves/dancePose'
import { cubicStep } from '@/dancer/moves/easing'

/** Both figures at one beat of the scene. Places are relative to the middle of the pair, in steps of 62 figure units. */
interface DuetFrame {
  lead: DancePose
  guest: DancePose
  /** How far the lead has left his own dance. */
  ensemble: number
  /** Where the middle of the pair sways. */
  position: number
  leadOffset: number
  guestOffset: number
  guestOpacity: number
  kiss: number
  /** How firmly their hands are joined. */
  joined: number
}

/** Rises from `from` on for `rise` beats, and falls from `until` on for `fall`. */
const during = (t: number, from: number, rise: number, until: number, fall: number) =>
  cubicStep((t - from) / rise) * (1 - cubicStep((t - until) / fall))

/** A guest walks in, kisses the lead, dances with him, waves and goes: 24 beats. */
export function duetScene(t: number, leadPose: DancePose): DuetFrame {
  const kiss = during(t, 3.5, 0.9, 5, 0.7)
  const apart = during(t, 5, 1.5, 8.75, 2)
  const dip = during(t, 7, 1.6, 9.5, 1.2)
  const joined = during(t, 10.75, 1.2, 19, 1)
  const wave = during(t, 19, 0.6, 21.6, 1.2)
  const leave = cubicStep((t - 20) / 4)
  const away = 1 - cubicStep(t / 3.8) + leave
  const ripple = Math.sin(2 * Math.PI * t)

  const lead = dancePose(t, joined, 'salsa-basic')
  lead.travel = 0
  lead.lean -= 0.18 * kiss + 0.42 * dip
  lead.hipY += 34 * dip
  lead.lLift += 14 * dip
  lead.nod += 0.6 * dip
  lead.blush = Math.max(kiss, 0.88 * dip)
  lead.rUpper -= 6 * kiss + wave * (5 + 0.6 * ripple)

  const guest = dancePose(t + 2, Math.max(joined, 0.48 * away), 'salsa-cross')
  guest.travel = 0
  guest.lean += 0.15 * kiss - 0.18 * apart
  guest.head -= 0.5 * kiss
  guest.blush = 0.8 * kiss + 0.22 * joined
  guest.lUpper += wave * (4 + 0.55 * ripple)

  const ensemble = cubicStep(t / 2.4) * (1 - leave)
  return {
    lead: blendPoses([
      { pose: leadPose, weight: 1 - ensemble },
      { pose: lead, weight: ensemble },
    ]),
    guest,
    ensemble,
    position: 0.64 * joined * Math.sin((Math.PI * t) / 2),
    leadOffset: -ensemble * (0.9 + 0.32 * apart),
    guestOffset: 0.88 + 2.1 * away + 0.52 * apart,
    guestOpacity: during(t, 0, 1.1, 22, 2),
    kiss,
    joined,
  }
}
