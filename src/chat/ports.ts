import type { ReactNode } from 'react'
import { port } from '@/core/ports'

/*
 * Places for what other parts bring to the chat screens. `shell/wiring.ts` connects them before anything is drawn;
 * a place is a component or a hook, so it must not change later.
 */

const place = <P extends object>() => port((_props: P): ReactNode => null)

// Around the messages

export const chatPlaces = {
  CallButtons: place<{ peer: string }>(),
  /** Calls again from the line of a call that found nobody. */
  CallBack: place<{ peer: string }>(),
  /** Leads into the call of a group that is no cabin. */
  GroupCallButton: place<{ room: string }>(),
  /** Where a call shrinks to. */
  CallDock: place<object>(),
}

// The composer

/** A hook: whose call covers the middle of the chat with its card, and with it the sight of whose chat that is. */
export const useCardOverChat = port((): string | undefined => undefined)

/** How the chosen microphone is opened. */
export const microphoneConstraints = port((): Promise<MediaStreamConstraints> =>
  Promise.resolve({ audio: { echoCancellation: true, noiseSuppression: true, autoGainControl: true } }),
)
