import type { ReactNode } from 'react'
import { port } from '@/core/ports'

/** Offers a file to the other device without a server in between; settles once the offer is sent. */
export const offerFile = port((_to: string, _file: Blob, _name: string): Promise<void> =>
  Promise.reject(new Error('Прямая передача пока недоступна')),
)

/** How the chosen microphone is opened. */
export const microphoneConstraints = port((): Promise<MediaStreamConstraints> =>
  Promise.resolve({ audio: { echoCancellation: true, noiseSuppression: true, autoGainControl: true } }),
)

export interface PickedSticker {
  name: string
  mime: string
}

export const StickerPicker = port(
  (_props: {
    open: boolean
    onClose: () => void
    onEmoji: (emoji: string) => void
    onSticker: (sticker: PickedSticker, image: Blob) => void
  }): ReactNode => null,
)

export const VideoNoteRecorder = port(
  (_props: { open: boolean; onClose: () => void; onRecorded: (note: Blob) => void }): ReactNode => null,
)
