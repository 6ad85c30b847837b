import type { ComponentType } from 'react'
import { port } from '@/core/ports'

/* What the call screens ask of the folders above them. */

/** The cabin's own settings of sound and devices; null while there are none. `nativeOutput`: a phone leads the sound. */
export const loadCabinAudioControls = port((): Promise<ComponentType<{ nativeOutput: boolean }> | null> =>
  Promise.resolve(null),
)

/** Cabins, in which a call can go on with more people. Whatever fails rejects with a text for the user. */
export interface CallCabins {
  /** The user's own cabin of that name which these people can enter, and nobody else. */
  findCabinOf: (name: string, people: readonly string[]) => Promise<string | null>
  /** Answers the new room. */
  createMusicRoom: (name: string, pin: string | undefined, limits: { maxUsers: number }) => Promise<string>
  destroyMusicRoom: (room: string) => Promise<void>
  /** Lets somebody in and tells him so. */
  inviteToRoom: (room: string, name: string, account: string) => Promise<void>
  /** Enters the cabin; its voice may begin by itself. */
  open: (room: string, name: string) => Promise<void>
  joinVoice: () => Promise<void>
  /** `room`: the open cabin. */
  snapshot: () => { readonly room: string | null; readonly voice: string }
}

/** Loads them. Without cabins nobody can be added to a call. */
export const callCabins = port((): (() => Promise<CallCabins>) | null => null)
