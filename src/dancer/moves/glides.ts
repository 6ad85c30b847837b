import { setFields } from '@/core/setFields'
import { type DancePose, setTurn } from '@/dancer/moves/dancePose'
import { beatWindow, smootherStep } from '@/dancer/moves/easing'
import { sampleStepCycle } from '@/dancer/moves/stepCycle'

/** In and out within a block of 8 beats. A glide doesn't get any bigger with more energy than a third. */
const glideShare = (m: number, energy: number) =>
  beatWindow(m, 0, 8, 0.75) * (1 - smootherStep((m - 5.15) / 2.85)) * smootherStep(energy / 0.38)

function swingArms(pose: DancePose, swing: number, share: number): void {
  pose.lUpper = (1.25 + swing) * share
  pose.rUpper = (-1.4 + swing) * share
  pose.lFore = 1.8 * share
  pose.rFore = -2.1 * share
}

/** @param m beats in a block of 8 */
export function applyMoonwalk(pose: DancePose, m: number, energy: number): void {
  const share = glideShare(m, energy)
  const way = 1.05 * share
  const step = sampleStepCycle((m - 0.75) / 4)
  setFields(pose, {
    travel: step.travel * way,
    lGround: step.lGround * way,
    rGround: step.rGround * way,
    lHeel: step.lHeel * share,
    rHeel: step.rHeel * share,
    lLift: step.lLift * share,
    rLift: step.rLift * share,
    footwork: share,
    hipX: 0,
    lStep: 0,
    rStep: 0,
    lShin: 0,
    rShin: 0,
    hipY: step.hipY * share,
    lean: -0.1 * share,
  } satisfies Partial<DancePose>)
  swingArms(pose, 0.37 * Math.sin(Math.PI * m), share)
  setTurn(pose, 0.77 * share)
}

/**
 * Two steps there and two back: one foot stands on its toes while the other slides.
 * @param m beats in a block of 8
 */
export function applySideGlide(pose: DancePose, m: number, energy: number): void {
  const run = Math.min(4, Math.max(0, m - 0.75))
  const step = Math.min(3, Math.floor(run))
  const part = run - step
  const done = smootherStep(part)
  const share = glideShare(m, energy)
  const width = 0.26 * share
  const back = step >= 2
  const leftLeads = (step % 2 === 0) !== back
  const change = 0.5 * (1 - smootherStep(part / 0.22) + smootherStep((part - 0.78) / 0.22))
  const slide = (0.5 - done) * width * (back ? -1 : 1) * (leftLeads ? 1 : -1)
  const progress = back ? 4 - step - done : step + done
  setFields(pose, {
    travel: (progress - 0.8) * width,
    lGround: slide,
    rGround: -slide,
    lHeel: (leftLeads ? 1 - change : change) * share,
    rHeel: (leftLeads ? change : 1 - change) * share,
    footwork: share,
    hipX: 0,
    hipY: 4 * share,
    lean: 0.16 * (1 - 2 * smootherStep((run - 1.6) / 0.8)) * share,
    lStep: 0,
    rStep: 0,
    lLift: 0,
    rLift: 0,
  } satisfies Partial<DancePose>)
  swingArms(pose, 2.7 * Math.sin(Math.PI * m), share)
  setTurn(pose, 0.12 * share)
}
