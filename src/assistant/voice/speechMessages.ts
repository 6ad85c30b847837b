/** What the session tells the speech worker. Audio is 16,000 samples a second. */
export type ToSpeechWorker =
  | { type: 'start' }
  | { type: 'audio'; samples: Float32Array<ArrayBuffer> }
  /** The utterance is over: its text is wanted. */
  | { type: 'flush' }

/** At which stage it failed, for good. */
export type SpeechStage = 'engine' | 'model' | 'decode'

export type FromSpeechWorker =
  /** Of the model, in bytes. */
  | { type: 'progress'; loaded: number; total: number }
  | { type: 'ready' }
  /** One piece of audio was taken in. */
  | { type: 'accepted' }
  | { type: 'result'; text: string }
  | { type: 'error'; stage: SpeechStage }
