import type { CabinPeerSample } from '@/cabinmedia/voice/cabinPeerSample'
import { port, ports } from '@/core/ports'
import { type MusicRoomSnapshot, NO_CABIN } from '@/cabins/musicRoomSnapshot'

/** Asks the user; true for yes. */
export type Asker = (question: string) => Promise<boolean>

/** The connections that carry the sound of computers in the cabin, for its journal. */
export const sampleRobotStream = port((_room: string): Promise<CabinPeerSample[]> => Promise.resolve([]))

const nothing = (): void => {}
const noSession = () => Promise.reject(new Error('Каюта не открылась'))

/** The open cabin, its voice and its music, which lie above the list. Without them no cabin opens. */
export const cabinSession = ports({
  snapshot: (): MusicRoomSnapshot => NO_CABIN,
  /** The answer unsubscribes. */
  on:
    (_listener: () => void): (() => void) =>
    () => {},
  /** Rejects with what the user should read. */
  open: (_room: string, _name?: string, _pin?: string): Promise<void> => noSession(),
  close: (): Promise<void> => Promise.resolve(),
  /** The user is on his way out of it. */
  isClosing: (): boolean => false,
  /** False when the user declined, or the cabin changed meanwhile. */
  leaveCabin: (_ask?: Asker): Promise<boolean> => Promise.resolve(true),
  leaveQuestion: (): string | null => null,
  leaveWarning: (): string | null => null,
  joinVoice: (_options?: { listenOnly?: boolean }): Promise<void> => noSession(),
  joinVoiceQuestion: (): string | null => null,
  leaveVoice: (): Promise<void> => Promise.resolve(),
  setMicOn: (_on: boolean): void => {},
  setDeafened: (_deafened: boolean): void => {},
  setPtt: (_on: boolean): void => {},
  pttDown: nothing,
  pttUp: nothing,
  /** Forgets the music that this user hosts in the cabin. */
  dropHostedMusic: (_room: string): void => {},
  /** A song, to whoever hosts the cabin's music; null while nobody does. */
  propose: (_url: string, _title: string): Promise<void> | null => null,
  /** In a press: browsers give no sound before one. */
  unlockMusicContext: nothing,
})
