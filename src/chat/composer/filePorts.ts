import { port } from '@/core/ports'

/** How the chosen microphone is opened. */
export const microphoneConstraints = port((): Promise<MediaStreamConstraints> =>
  Promise.resolve({ audio: { echoCancellation: true, noiseSuppression: true, autoGainControl: true } }),
)
