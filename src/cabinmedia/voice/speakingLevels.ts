import { enteredStay, isCurrentStay } from '@/cabinmedia/voice/currentStay'
import type { Stay } from '@/cabinmedia/voice/stay'
import { connectionStats, localAudioLevel } from '@/calls/stats/readStats'

/** How often the own level is read; the others' come with their packets. */
const OWN_LEVEL_MS = 200

export interface SpeakingLevels {
  /** Null while nothing is known of it. */
  local: number | null
  /** By nick; 0 to 1. */
  remote: ReadonlyMap<string, number>
}

let own: { stay: Stay; level: number | null; readAt: number } | null = null

/** All connections send the same microphone: one of them tells. */
function ownLevel(stay: Stay): number | null {
  if (own?.stay !== stay) own = { stay, level: null, readAt: 0 }
  const mine = own
  const [peer] = stay.peers.values()
  if (!peer) return null
  if (Date.now() - mine.readAt < OWN_LEVEL_MS) return mine.level
  mine.readAt = Date.now()
  connectionStats(peer.webrtc.pc).then(
    (stats) => isCurrentStay(stay) && (mine.level = localAudioLevel(stats)),
    () => {}, // closed meanwhile
  )
  return mine.level
}

/** Who speaks how loud right now. Costs nothing while nobody asks. */
export function speakingLevels(): SpeakingLevels {
  const stay = enteredStay()
  if (!stay || document.hidden) return { local: null, remote: new Map() }
  const remote = new Map<string, number>()
  for (const { nick, webrtc } of stay.peers.values()) {
    const sources = webrtc.pc
      .getReceivers()
      .flatMap((receiver) => (receiver.track.kind === 'audio' ? receiver.getSynchronizationSources() : []))
    remote.set(nick, Math.max(0, ...sources.map(({ audioLevel = 0 }) => audioLevel)))
  }
  return { local: ownLevel(stay), remote }
}
