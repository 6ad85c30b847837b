/** "files": neither side has a screen to show; the channel serves chat, files and voice. */
export type DeskRole = 'host' | 'watch' | 'files'

/**
 * What this device does in a session: the computer that is asked shows its screen. A kind that isn't known yet ("")
 * counts as a computer. Both sides decide for themselves and agree.
 */
export function deskRoleFor(ownKind: string, peerKind: string, caller: boolean): DeskRole {
  if (ownKind !== 'windows') return peerKind === 'windows' ? 'watch' : 'files'
  if (peerKind === 'android' || peerKind === 'web') return 'host'
  return caller ? 'watch' : 'host'
}
