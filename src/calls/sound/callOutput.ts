/** What plays the sound of calls. */
export type CallSink = HTMLMediaElement | AudioContext

/** Lets a sink follow the output device that the user chose; the answer ends that. */
export const registerCallSink =
  (_sink?: CallSink): (() => void) =>
  () => {}

/** Leads a sink to the chosen output now. Never rejects. */
export const applyCallOutput = (_sink?: CallSink): Promise<void> => Promise.resolve()
