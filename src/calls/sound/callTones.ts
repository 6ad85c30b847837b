/** One note; times in seconds from the beginning of its tone, pitches in Hz. */
export interface ToneNote {
  pitch: number
  at: number
  length: number
  /** Where the pitch glides to. */
  to?: number
}

const note = (pitch: number, at: number, length: number, to?: number): ToneNote => ({ pitch, at, length, to })

export const CALL_TONES = {
  dialing: [note(392, 0, 0.2, 440)],
  ringback: [note(523.25, 0, 0.12), note(659.25, 0.22, 0.12)],
  connecting: [note(440, 0, 0.1), note(554.37, 0.11, 0.1), note(659.25, 0.22, 0.13)],
  connected: [note(659.25, 0, 0.14), note(987.77, 0.12, 0.24)],
  ended: [note(523.25, 0, 0.13), note(349.23, 0.14, 0.22)],
  failed: [note(329.63, 0, 0.16, 293.66), note(261.63, 0.2, 0.2, 220)],
  /** Somebody came into a cabin, or left it. */
  joined: [note(783.99, 0, 0.18, 880), note(1174.66, 0.13, 0.25)],
  left: [note(880, 0, 0.18, 783.99), note(523.25, 0.15, 0.23)],
  'timer-finished': [
    note(659.25, 0, 0.18),
    note(880, 0.2, 0.2),
    note(1108.73, 0.42, 0.31, 1046.5),
    note(659.25, 0.86, 0.18),
    note(880, 1.06, 0.2),
    note(1108.73, 1.28, 0.45, 1046.5),
  ],
} as const satisfies Record<string, readonly ToneNote[]>

export type CallTone = keyof typeof CALL_TONES

/** How often the tones of waiting come again, in milliseconds. */
export const TONE_REPEAT_MS = { dialing: 2800, ringback: 3400, connecting: 2600 }
export type WaitingTone = keyof typeof TONE_REPEAT_MS
