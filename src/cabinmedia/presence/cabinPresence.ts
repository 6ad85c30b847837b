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

const parseCabinFlag = (text: string | undefined): boolean | null => (text === '1' ? true : text === '0' ? false : null)

const isPlatform = (text: string | undefined): text is CabinPresence['plat'] =>
  ['exe', 'phone', 'web'].includes(text ?? '')

export function parseCabinPresence(attributes: Readonly<Record<string, string | undefined>>): CabinPresence {
  const { mod, screen, watch, mic, deaf, cam, plat, robot, tresic } = attributes
  return {
    moderation: mod === '1',
    screen: screen === '1',
    ...(watch === '1' && { watchingScreen: true }),
    mic: parseCabinFlag(mic),
    deaf: deaf === '1',
    cam: cam === '1',
    plat: isPlatform(plat) ? plat : '',
    robot: robot === '1',
    tresic: tresic === '1',
  }
}
