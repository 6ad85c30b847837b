import { cabinMicPreferences } from '@/cabinmedia/microphone/cabinMicPreferences'
import { CabinMicrophone } from '@/cabinmedia/microphone/cabinMicrophone'
import { idleMicrophoneStatus, type MicrophoneProcessingStatus } from '@/cabinmedia/microphone/microphoneStatus'
import { outboundMicrophone } from '@/cabinmedia/microphone/outboundMicrophone'
import { currentStay, isCurrentStay } from '@/cabinmedia/voice/currentStay'
import { isHeld } from '@/cabinmedia/voice/peers'
import type { Stay } from '@/cabinmedia/voice/stay'
import { emitVoice } from '@/cabinmedia/voice/voiceEvents'
import { isCabinRoom } from '@/core/jid'
import { log } from '@/core/log/logger'
import { setFields } from '@/core/setFields'
import { useSettings } from '@/core/settings/settingsStore'
import { taskQueue } from '@/core/taskQueue'

const inOrder = taskQueue()

/** Gives every member this track. Who is lost already isn't counted among those who refused. */
export async function sendToPeers(
  stay: Stay,
  track: MediaStreamTrack | null = outboundMicrophone(stay),
): Promise<{ took: number; refused: number }> {
  const peers = [...stay.peers.values()]
  const taken = await Promise.all(peers.map(({ webrtc }) => webrtc.replaceAdoptedAudio(track).catch(() => false)))
  const refused = peers.filter((peer, at) => !taken[at] && isHeld(peer) && peer.state !== 'failed')
  return { took: taken.filter(Boolean).length, refused: refused.length }
}

/** Whenever the processed voice begins or ends: nobody may be left with a track that is silent now. */
export function refreshCabinMicrophoneOutput(stay: Stay): void {
  const { microphone } = stay
  const { cabin } = microphone
  if (!cabin?.current || (cabin.output === microphone.sent && microphone.routing === 'idle')) return
  if (stay.peers.size === 0) return setFields(microphone, { sent: cabin.output, routing: 'idle' })
  microphone.routing = 'applying'
  emitVoice()
  void inOrder(async () => {
    if (microphone.cabin !== cabin || !isCurrentStay(stay)) return
    const track = cabin.output
    const { refused } = await sendToPeers(stay, track)
    if (microphone.cabin !== cabin || cabin.output !== track || !isCurrentStay(stay)) return
    setFields(microphone, refused > 0 ? { sent: null, routing: 'failed' } : { sent: track, routing: 'idle' })
    emitVoice()
  })
}

/** What a captured microphone goes through in a cabin; none elsewhere. Nobody hears it until it is the stay's. */
export async function prepareCabinMicrophone(stay: Stay, stream: MediaStream): Promise<CabinMicrophone | null> {
  const [track] = stream.getAudioTracks()
  if (!track || !isCabinRoom(stay.room)) return null
  const cabin: CabinMicrophone = new CabinMicrophone(
    track,
    () => cabinMicPreferences(useSettings.getState()),
    () => isCurrentStay(stay),
    () => {
      if (stay.microphone.cabin !== cabin) return
      emitVoice()
      refreshCabinMicrophoneOutput(stay)
    },
  )
  await cabin.start().catch((error: unknown) => log.warn('call', '[room] microphone settings failed', error))
  return cabin
}

/** What has come of the user's microphone settings. */
export function cabinMicrophoneStatus(): MicrophoneProcessingStatus {
  const { cabin, routing } = currentStay()?.microphone ?? {}
  const status = cabin?.status ?? idleMicrophoneStatus
  if (!status.active || routing === 'idle') return status
  return routing === 'applying'
    ? { ...status, gainApplied: null, processing: 'applying', message: 'Применяем усиление к голосу' }
    : {
        ...status,
        gainApplied: null,
        processing: 'partial',
        message: 'Не удалось применить усиление ко всем соединениям',
      }
}
