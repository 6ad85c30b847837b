import type { QuizPress, ShuttleParticipant, ShuttleTrack } from '@/domvara/state/records'
import type { ShuttleResult } from '@/domvara/state/shuttleResult'

export interface Capture {
  stream: MediaStream
  stop(): void
}

/** A file of the queue that this window has. */
export interface LocalTrack {
  meta: ShuttleTrack
  url: string
  blob: Blob
}

/** What runs beside the record. Everybody takes it from here, for the parts of the runtime need each other in circles. */
export const held = {
  /** The others in the channel, as they last told. */
  remoteParticipants: new Map<string, ShuttleParticipant>(),

  /** Plays the track; there once the user pressed. */
  audio: null as HTMLAudioElement | null,
  localTracks: new Map<string, LocalTrack>(),
  /** The place was set once more after the start. */
  startCorrected: false,

  lastDj: null as string | null,
  fastClockExchanges: 0,
  clockTimer: undefined as ReturnType<typeof setTimeout> | undefined,

  quizPresses: [] as QuizPress[],

  microphone: null as Capture | null,
  /** The device is being opened: whoever presses again meanwhile waits for the same one. */
  microphoneOpening: null as Promise<ShuttleResult> | null,
  levelMeter: null as AudioContext | null,
  onAir: false,
  /** The user wants to be heard, also while the device still opens. */
  wantsToTalk: false,
  screen: null as Capture | null,
  camera: null as Capture | null,

  reactionStamps: [] as number[],
  pointerStamps: [] as number[],
}
