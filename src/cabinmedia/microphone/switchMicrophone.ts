import { captureMicrophone } from '@/cabinmedia/microphone/openMicrophone'
import { mayUseMicrophone } from '@/cabinmedia/microphone/microphoneGate'
import {
  hasLiveMicrophone,
  outboundMicrophone,
  setMicrophoneTracksEnabled,
} from '@/cabinmedia/microphone/outboundMicrophone'
import { beginCallAudio } from '@/cabinmedia/voice/callAudioUse'
import { currentStay, isCurrentStay } from '@/cabinmedia/voice/currentStay'
import type { Stay } from '@/cabinmedia/voice/stay'
import { emitVoice } from '@/cabinmedia/voice/voiceEvents'
import { callReport } from '@/calls/report/callReport'
import { keepStreamIfCurrent } from '@/core/requestGeneration'
import { log } from '@/core/log/logger'

/** Off at once; on at once too, or when the microphone is open. */
export function setMicOn(on: boolean): void {
  const stay = currentStay()
  if (!stay) return
  if (on && (!mayUseMicrophone(stay.room) || stay.ownership?.current() === false)) return
  if (!on) stay.microphoneOffs++
  if (on && stay.entered && !hasLiveMicrophone(stay)) return void openMicrophone(stay)
  stay.micOn = on
  setMicrophoneTracksEnabled(stay, on)
  log.info('call', '[room] mic', on ? 'on' : 'off')
  callReport('info', on ? 'микрофон вкл' : 'микрофон выкл')
  emitVoice()
}

/** In place of the silent track of a listener, on all connections. */
async function openMicrophone(stay: Stay): Promise<void> {
  const offs = stay.microphoneOffs
  const isWanted = () => isCurrentStay(stay) && stay.microphoneOffs === offs && !hasLiveMicrophone(stay)
  try {
    const stream = await captureMicrophone(stay.room)
    if (!keepStreamIfCurrent(stream, isWanted)) return
    const old = stay.localStream
    Object.assign(stay, { localStream: stream, listenerTrack: null, micOn: true })
    beginCallAudio(stay, true)
    setMicrophoneTracksEnabled(stay, true)
    await Promise.allSettled(
      [...stay.peers.values()].map(({ webrtc }) => webrtc.replaceAdoptedAudio(outboundMicrophone(stay))),
    )
    for (const track of old?.getAudioTracks() ?? []) track.stop()
  } catch (error) {
    log.warn('call', '[room] microphone denied', error)
    callReport('error', 'Не удалось включить микрофон')
  }
  emitVoice()
}
