import { fitQuality } from '@/cabinmedia/screen/fitQuality'
import { dropLink, linksOf, type ScreenPeer } from '@/cabinmedia/screen/screenPeer'
import { LONGEST_AWAY_MS } from '@/cabinmedia/voice/away'
import { contactOf } from '@/core/session/contactOf'

/** The room names the user last: without him its list isn't complete, and nobody is missed. */
function isMissing({ room, nick }: ScreenPeer): boolean {
  const { mucNick = '', mucOccupants = [] } = contactOf(room) ?? {}
  return mucOccupants.includes(mucNick) && !mucOccupants.includes(nick)
}

/**
 * Whoever stays away may have been put out while the user's connection or his own was broken, and no removal tells it.
 */
export function followViewers(): void {
  for (const peer of linksOf('send')) {
    if (!isMissing(peer)) {
      clearTimeout(peer.awayTimer)
      peer.awayTimer = undefined
    } else
      peer.awayTimer ??= setTimeout(() => {
        dropLink(peer)
        void fitQuality()
      }, LONGEST_AWAY_MS)
  }
}
