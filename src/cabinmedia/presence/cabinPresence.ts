/** What a member of a room says of his voice and media. */
export interface CabinPresence {
  moderation: boolean
  /** He shows his screen. */
  screen: boolean
  watchingScreen?: true
  /** Null: he doesn't say. */
  mic: boolean | null
  /** He hears nobody. */
  deaf: boolean
  cam: boolean
  plat: 'exe' | 'phone' | 'web' | ''
  /** He takes the sound of others' computers. */
  robot: boolean
  /** He sends that of his own. */
  tresic: boolean
}
