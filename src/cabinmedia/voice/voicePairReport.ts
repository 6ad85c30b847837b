import { mujiElement } from '@/cabinmedia/presence/cabinElement'
import { sendCabinPresence } from '@/cabinmedia/presence/sendCabinPresence'
import { normalizeVoiceLinks, rememberVoiceLinks } from '@/cabinmedia/presence/voiceLinks'
import { isCurrentStay } from '@/cabinmedia/voice/currentStay'
import type { PeerSession } from '@/cabinmedia/voice/peerSession'
import type { Stay } from '@/cabinmedia/voice/stay'
import { isCabinRoom } from '@/core/jid'
import type { TroubledVoiceLink } from '@/core/session/contact'

const VOICE_PAIR_REPORT_MS = 200

function linkState({ initialRetry, state, everConnected }: PeerSession): TroubledVoiceLink['state'] {
  if (initialRetry === 'scheduled') return 'connecting'
  if (state === 'failed') return 'failed'
  return everConnected ? 'reconnecting' : 'connecting'
}

/** Tells a cabin whom the user doesn't hear at the moment, a little later: most links are whole again by then. */
export function updateVoicePairReport(stay: Stay): void {
  if (!isCabinRoom(stay.room)) return
  const troubled = [...stay.peers.values()].filter(
    ({ away, state, webrtc }) => !away && !(state === 'active' && webrtc.pc.connectionState === 'connected'),
  )
  const links = troubled.map((peer) => ({ nick: peer.nick, state: linkState(peer) }))
  if (!rememberVoiceLinks(stay.room, normalizeVoiceLinks(links, stay.myNick))) return
  if (stay.pairReport !== undefined || stay.offline) return
  stay.pairReport = setTimeout(() => {
    stay.pairReport = undefined
    if (!isCurrentStay(stay) || stay.offline || stay.joining) return
    sendCabinPresence(stay.room, mujiElement(stay.room, true)).catch(() => {}) // the next change tells it
  }, VOICE_PAIR_REPORT_MS)
}
