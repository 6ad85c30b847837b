import { cabinVoiceMixer, type VoicePlaybackDiagnostics } from '@/cabinmedia/mixer/voiceMixer'
import { roomScreenManager } from '@/cabinmedia/screen/roomScreenManager'
import type { CabinPeerSample } from '@/cabinmedia/voice/cabinPeerSample'
import { roomCallManager } from '@/cabinmedia/voice/roomCallManager'
import { sampleRobotStream } from '@/cabins/ports'
import { TRESIC_SINK_NICK } from '@/cabins/tresicStatus'

/* Loads with the first sample: nobody needs the media of cabins before he is in one. */

export interface SampledPeer {
  sample: CabinPeerSample
  playback?: VoicePlaybackDiagnostics
}

function playbackOf({ kind, nick, playing }: CabinPeerSample): VoicePlaybackDiagnostics | undefined {
  if (kind === 'voice' && nick) return cabinVoiceMixer.peekPlaybackDiagnostics(nick)
  return kind === 'tresic-receive' && playing ? cabinVoiceMixer.peekPlaybackDiagnostics(TRESIC_SINK_NICK) : undefined
}

/** All connections of the cabin at this moment: voices, then screens, then the sound of computers. */
export async function takeSamples(room: string | null): Promise<SampledPeer[]> {
  const samples = await Promise.all([
    roomCallManager.sampleCabinDiagnostics(),
    roomScreenManager.sampleCabinDiagnostics(),
    room ? sampleRobotStream(room) : [],
  ])
  return samples.flat().map((sample) => ({ sample, playback: playbackOf(sample) }))
}
