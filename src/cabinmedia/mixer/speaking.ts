export const SPEAKING_SAMPLE_MS = 100
/** A speaker stays marked between his words. */
const SPEAKING_HOLD_MS = 400

export interface SpeakingState {
  speaking: boolean
  /** While he is silent: when the mark goes. */
  until: number
}

export const SILENT: SpeakingState = { speaking: false, until: 0 }

/** The loudness that we measured, 0 to 1, and what the connection says of it, where it does. */
export const isSpeakingSample = (level: number, reported: number | null): boolean =>
  level > 0.02 || (reported !== null && reported >= 0.01)

export function speakingHold(was: SpeakingState, speaksNow: boolean, now: number): SpeakingState {
  if (speaksNow) return { speaking: true, until: now + SPEAKING_HOLD_MS }
  return was.speaking && now < was.until ? was : SILENT
}
