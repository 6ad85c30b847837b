import { hasLostVoice } from '@/cabinmedia/voice/connectionLoss'
import { enteredStay } from '@/cabinmedia/voice/currentStay'
import { isConnected } from '@/cabinmedia/voice/peers'
import { roomCallSnapshot } from '@/cabinmedia/voice/voiceEvents'
import { bareJid } from '@/core/jid'

/** How the user's own voice stands in the room: null when somebody hears him, or nobody is there. */
export function cabinVoiceLink(room: string): 'reconnecting' | 'connecting' | 'lost' | null {
  const stay = enteredStay()
  if (!stay && hasLostVoice(room)) return 'lost'
  if (stay?.room !== bareJid(room)) return null
  if (stay.reconnectDeadline !== undefined) return 'reconnecting' // until the line is back his microphone is closed
  let link: 'reconnecting' | 'connecting' | null = null
  for (const peer of stay.peers.values()) {
    const { state, everConnected, recovering, needsRecovery, initialRetry, away, webrtc } = peer
    if (state === 'active' && isConnected(peer)) return null
    if (away) continue
    const broken = recovering || needsRecovery || webrtc.pc.connectionState === 'disconnected'
    if (everConnected && state !== 'failed' && broken) link = 'reconnecting'
    else if (state === 'connecting' || initialRetry === 'scheduled') link ??= 'connecting'
  }
  return link
}

/** The state of all connections, for a report. */
export function debugDump(): string {
  const stay = enteredStay()
  const peers = [...(stay?.peers.values() ?? [])]
  return [
    `room=${stay?.room ?? '-'} nick=${stay?.myNick ?? '-'} joining=${stay?.joining ?? false}`,
    `mic=${stay?.micOn ?? false} ice=${stay?.iceServers.length ?? 0} peers=${peers.length} offline=${stay?.offline ?? false}`,
    ...(roomCallSnapshot()?.peers ?? []).map(
      ({ nick, state, error }) => `peer ${nick} ${state}${error ? ` ${error}` : ''}`,
    ),
    ...peers.map(
      ({ sid, direction, occupantJid, jingleReady, remoteSet, everConnected, recovering, recoveries }) =>
        `sid=${sid} dir=${direction} occ=${occupantJid} iceReady=${jingleReady} remote=${remoteSet} ever=${everConnected} fix=${recovering}/${recoveries}`,
    ),
  ].join('\n')
}
