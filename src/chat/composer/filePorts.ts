import type { ReactNode } from 'react'
import { port } from '@/core/ports'

/** How the chosen microphone is opened. */
export const microphoneConstraints = port((): Promise<MediaStreamConstraints> =>
  Promise.resolve({ audio: { echoCancellation: true, noiseSuppression: true, autoGainControl: true } }),
)

export const VideoNoteRecorder = port(
  (_props: { open: boolean; onClose: () => void; onRecorded: (note: Blob) => void }): ReactNode => null,
)
