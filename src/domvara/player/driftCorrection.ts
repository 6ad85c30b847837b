const HOLD_BELOW_MS = 40
const NUDGE_BELOW_MS = 250
const RATE_STEP = 0.03

type DriftCorrection = { kind: 'hold' } | { kind: 'nudge'; rate: number } | { kind: 'seek'; position: number }

/** How to bring the sound to its place: small steps can't be heard. */
export function driftCorrection(expected: number, actual: number): DriftCorrection {
  const drift = actual - expected
  if (Math.abs(drift) < HOLD_BELOW_MS) return { kind: 'hold' }
  if (Math.abs(drift) < NUDGE_BELOW_MS) return { kind: 'nudge', rate: drift > 0 ? 1 - RATE_STEP : 1 + RATE_STEP }
  return { kind: 'seek', position: expected }
}
