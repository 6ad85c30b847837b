/* XEP-0272: Multiparty Jingle (Muji) */

import { announcedVoiceLinks } from '@/cabinmedia/presence/voiceLinks'
import { cabinScreenState } from '@/cabinmedia/state/cabinMediaState'
import { isTresicSource } from '@/cabinmedia/state/computerSoundFlag'
import { enteredStay } from '@/cabinmedia/voice/currentStay'
import { bareJid, isCabinRoom } from '@/core/jid'
import { NS } from '@/core/namespaces'
import { detectPlatform } from '@/core/platform/detect'
import { type Element, xml } from '@/xmpp/client/createXmppClient'

export const CABIN_NS = 'urn:tremzor:cabin:0'
export const MUJI_NS = 'urn:xmpp:jingle:muji:0'
export const CABIN_VOICE_PAIRS_NS = 'urn:tremzor:cabin-voice-pairs:1'

const PLATFORMS = { desktop: 'exe', android: 'phone', web: 'web' } as const

const flag = (on: boolean) => (on ? '1' : '0')

/** A cabin tells it of itself, also to whoever is in a group's call meanwhile. */
function isMicOn(room: string | null): boolean | null {
  const stay = enteredStay()
  return stay && stay.room === bareJid(room) && !isCabinRoom(stay.room) ? stay.micOn : cabinScreenState().self.mic
}

/** What the user tells the room of his voice and media. */
function cabinPresenceAttrs(room = cabinScreenState().room): Record<string, string> {
  const { sharing, watchingScreen, self, room: shown } = cabinScreenState()
  const mic = isMicOn(room)
  return {
    xmlns: CABIN_NS,
    v: '1',
    mod: '1',
    screen: flag(sharing),
    deaf: flag(self.deaf),
    cam: flag(self.cam),
    media: 'muji',
    plat: PLATFORMS[detectPlatform()],
    robot: '1',
    tresic: flag(isTresicSource()),
    ...(mic !== null && { mic: flag(mic) }),
    ...(watchingScreen && bareJid(room) === shown && { watch: '1' }),
  }
}

export const cabinElement = (room: string): Element => xml('cabin', cabinPresenceAttrs(room))

/** "I am in the call." `update`: sent because the links changed, which moves nobody to call. */
export function mujiElement(room: string, update = false): Element {
  const links = announcedVoiceLinks(room)
  return xml(
    'muji',
    { xmlns: MUJI_NS },
    xml('content', { xmlns: NS.JINGLE, name: 'audio' }, xml('description', { xmlns: NS.JINGLE_RTP, media: 'audio' })),
    (update || links.length > 0) &&
      xml(
        'voice-pairs',
        { xmlns: CABIN_VOICE_PAIRS_NS, ...(update && { update: '1' }) },
        ...links.map(({ nick, state }) => xml('peer', { nick, state })),
      ),
  )
}

/** "I am coming; don't call me yet." */
export const preparingElement = (): Element => xml('muji', { xmlns: MUJI_NS }, xml('preparing'))
