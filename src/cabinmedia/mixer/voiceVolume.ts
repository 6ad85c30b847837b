/** Three times as loud as it comes. */
const MAX_VOICE_GAIN = 3

export const clampVoiceGain = (volume: number): number =>
  Number.isFinite(volume) ? Math.min(MAX_VOICE_GAIN, Math.max(0, volume)) : 1

/** An element plays at most at its full volume: what is above that is left to a gain. */
export function splitVoiceVolume(level: number): { elVolume: number; gain: number } {
  if (!(level > 0)) return { elVolume: 0, gain: 1 }
  return level <= 1 ? { elVolume: level, gain: 1 } : { elVolume: 1, gain: clampVoiceGain(level) }
}
