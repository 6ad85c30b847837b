import { cabinVoiceMixer } from '@/cabinmedia/mixer/voiceMixer'
import { roomCallManager } from '@/cabinmedia/voice/roomCallManager'
import { mayUseMicrophone } from '@/cabins/moderation/moderationState'
import { TRESIC_SINK_NICK } from '@/cabins/tresicStatus'
import { tresicPlaybackForSink } from '@/music/robot/robotPlayback'
import { isCutOff } from '@/music/session/cabinPeople'
import type { CabinStay } from '@/music/session/cabinSession'

let observed: MediaStream | null = null

/** Measures the user's own voice. */
export function observeMic(stream: MediaStream | null): void {
  if (stream === observed) return
  observed = stream
  cabinVoiceMixer.watchMine(stream)
}

/**
 * Whom the moderation silenced is heard by nobody, whatever his own program does. A lost server connection changes
 * nothing.
 */
export const applyVoiceGate = (stay: CabinStay): void =>
  cabinVoiceMixer.setModerationGate((nick) => {
    if (nick === TRESIC_SINK_NICK) return true
    const { room, allowed } = stay
    if (!isCutOff(stay)) allowed.set(nick, mayUseMicrophone(room, nick))
    return allowed.get(nick) === true
  })

/** Plays the voices of the cabin. */
export function feedMixer({ room }: CabinStay): void {
  const call = roomCallManager.snapshot()
  if (call?.room !== room) return
  const voices = call.peers.filter(({ state }) => state !== 'failed')
  const computer = tresicPlaybackForSink()
  cabinVoiceMixer.update([...voices.map(({ nick, stream }) => ({ nick, stream })), ...(computer ? [computer] : [])])
}

export function silenceVoices(): void {
  cabinVoiceMixer.update([])
  observeMic(null)
}
