/** What a member's tile shows. */
export interface CabinPerson {
  mic: boolean | null
  deaf: boolean
  cam: boolean
  watchingScreen?: true
}

/** What the user tells of himself; his microphone is null while nothing is known of it. */
export type CabinSelf = Pick<CabinPerson, 'mic' | 'deaf' | 'cam'>

export type SharingAudio = 'on' | 'unavailable' | 'off'

/** Pictures and signals of the cabin that the user is in. A new record at every change. */
export interface CabinMediaState {
  room: string | null
  /** The own screen is shown. */
  sharing: boolean
  sharingAudio: SharingAudio
  sharers: readonly string[]
  /** Whose screen the user watches, and whose is on its way. */
  watchingNick: string | null
  connectingNick: string | null
  watchingScreen: boolean
  /** Who watches the own screen. */
  viewers: readonly string[]
  stream: MediaStream | null
  /** Of the watched screen, 0 to 2. */
  volume: number
  people: Readonly<Record<string, CabinPerson>>
  /** The others' cameras. */
  videos: Readonly<Record<string, MediaStream>>
  self: CabinSelf
}
