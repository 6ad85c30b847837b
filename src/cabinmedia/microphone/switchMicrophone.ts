import type { CabinMicrophone } from '@/cabinmedia/microphone/cabinMicrophone'
import { mayUseMicrophone } from '@/cabinmedia/microphone/microphoneGate'
import {
  refreshCabinMicrophoneOutput,
  sendToPeers,
  prepareCabinMicrophone,
} from '@/cabinmedia/microphone/microphoneRouting'
import { captureMicrophone } from '@/cabinmedia/microphone/openMicrophone'
import { hasLiveMicrophone, setMicrophoneTracksEnabled } from '@/cabinmedia/microphone/outboundMicrophone'
import { mayRevive, nextRevival } from '@/cabinmedia/microphone/revivals'
import { beginCallAudio, endMicrophoneAudio } from '@/cabinmedia/voice/callAudioUse'
import { currentStay, isCurrentStay, readyMembers } from '@/cabinmedia/voice/currentStay'
import { closePeer, tellPeerEnd } from '@/cabinmedia/voice/peers'
import type { Stay } from '@/cabinmedia/voice/stay'
import { emitVoice } from '@/cabinmedia/voice/voiceEvents'
import { isAndroidPage } from '@/calls/devices/mediaDevices'
import { callReport } from '@/calls/report/callReport'
import { isCabinRoom } from '@/core/jid'
import { errorText } from '@/core/errorText'
import { log } from '@/core/log/logger'
import { showToast } from '@/core/notify/toast'
import { setFields } from '@/core/setFields'
import { useSettings } from '@/core/settings/settingsStore'

interface OpenedMicrophone {
  stream: MediaStream
  cabin: CabinMicrophone | null
}

const maySpeak = ({ room, ownership }: Stay) => mayUseMicrophone(room) && ownership?.current() !== false

/** He may talk on without a look at the button. */
const warnUnheard = (error: unknown): void => showToast(`${errorText(error)}: вас не слышат`)

/** Off at once; on at once too, or when the microphone is open. */
export function setMicOn(on: boolean): void {
  const stay = currentStay()
  if (!stay || (on && !maySpeak(stay))) return
  const { microphone } = stay
  if (on && stay.entered && (!hasLiveMicrophone(stay) || microphone.choiceWaits)) {
    if (!microphone.opening) openMicrophone(stay).catch(warnUnheard)
    return
  }
  if (!on) {
    stay.microphoneOffs++
    microphone.request++
    microphone.opening = null
  }
  stay.micOn = on
  setMicrophoneTracksEnabled(stay, on)
  refreshCabinMicrophoneOutput(stay)
  log.info('call', '[room] mic', on ? 'on' : 'off')
  callReport('info', on ? 'микрофон вкл' : 'микрофон выкл')
  emitVoice()
}

/** Opens a microphone again that the system took away, unless it goes on doing so. */
export function armMicEnded(stay: Stay): void {
  const track = stay.localStream?.getAudioTracks()[0]
  track?.addEventListener('ended', () => {
    const isOurs = isCurrentStay(stay) && stay.localStream?.getAudioTracks()[0] === track
    if (!isOurs || !stay.entered || !stay.micOn || stay.ownership?.current() === false) return
    const revivals = (stay.microphone.revivals = nextRevival(stay.microphone.revivals, Date.now()))
    if (mayRevive(revivals)) {
      log.info('call', '[room] microphone ended, reopening')
      callReport('info', 'микрофон пропал, открываем заново')
      return setMicOn(true)
    }
    stay.micOn = false
    log.warn('call', '[room] microphone ended, revive gave up')
    callReport('error', 'Микрофон пропал и не открылся снова')
    warnUnheard(new Error('Микрофон пропал и не открылся снова'))
    emitVoice()
  })
}

/** Takes the place of what was sent before: another microphone, or the silence of a listener. */
function adopt(stay: Stay, { stream, cabin }: OpenedMicrophone): void {
  const { localStream: old, microphone } = stay
  const before = microphone.cabin
  setFields(stay, { localStream: stream, listenerTrack: null, micOn: true })
  setFields(microphone, { cabin, sent: null, routing: 'idle', choiceWaits: false })
  before?.close()
  for (const track of old?.getAudioTracks() ?? []) track.stop()
  setMicrophoneTracksEnabled(stay, true)
  armMicEnded(stay)
}

/** For connections that have no place for a voice. */
function callAnew(stay: Stay): void {
  for (const peer of stay.peers.values()) {
    void tellPeerEnd(peer, 'success')
    closePeer(peer, { quiet: true })
  }
  for (const nick of readyMembers(stay)) stay.callMember(nick)
}

/** False when it isn't wanted any more. */
async function handOver(stay: Stay, opened: OpenedMicrophone, isSwitch: boolean, isWanted: () => boolean) {
  const { stream, cabin } = opened
  const hadVoice = (stay.localStream?.getAudioTracks().length ?? 0) > 0
  const { took, refused } = hadVoice
    ? await sendToPeers(stay, cabin?.output ?? stream.getAudioTracks()[0])
    : { took: 0, refused: stay.peers.size }
  if (!isWanted()) return false
  if (isSwitch && refused > 0) throw new Error('Не все соединения приняли новый микрофон')
  adopt(stay, opened)
  if (took === 0 && stay.peers.size > 0) callAnew(stay)
  else if (cabin) refreshCabinMicrophoneOutput(stay)
  else void sendToPeers(stay) // also who came meanwhile
  emitVoice()
  return true
}

/** With a device: in place of the running one. Answers whether it is in use; rejects when it failed. */
function openMicrophone(stay: Stay, deviceId?: string): Promise<boolean> {
  const { microphone } = stay
  const opening = openNow(stay, deviceId).finally(() => {
    if (microphone.opening === opening) microphone.opening = null
  })
  microphone.opening = opening
  return opening
}

async function openNow(stay: Stay, deviceId?: string): Promise<boolean> {
  const { microphone, room } = stay
  const isSwitch = deviceId !== undefined
  const request = ++microphone.request
  // It needs no server: a server connection that breaks meanwhile changes nothing.
  const isWanted = () =>
    microphone.request === request && isCurrentStay(stay) && maySpeak(stay) && (!isSwitch || stay.micOn)
  let opened: OpenedMicrophone | undefined
  try {
    beginCallAudio(stay, true)
    const stream = await captureMicrophone(room, deviceId)
    opened = { stream, cabin: null }
    if (isWanted()) opened.cabin = await prepareCabinMicrophone(stay, stream)
    if (isWanted() && (await handOver(stay, opened, isSwitch, isWanted))) return true
    discard(stay, request, opened)
    return false
  } catch (error) {
    const isStale = !isWanted()
    discard(stay, request, opened)
    if (isStale) return false
    stay.micOn = false
    setMicrophoneTracksEnabled(stay, false)
    if (isSwitch) useSettings.getState().patch({ cabinMicMuted: true })
    callReport('error', 'Не удалось включить микрофон')
    log.warn('call', '[room] microphone denied', error)
    emitVoice()
    throw error
  }
}

/** Members who have it already get back what was sent before. */
function discard(stay: Stay, request: number, opened?: OpenedMicrophone): void {
  opened?.cabin?.close()
  for (const track of opened?.stream.getTracks() ?? []) track.stop()
  if (!isCurrentStay(stay)) return
  if (opened) void sendToPeers(stay)
  const { microphone } = stay
  const isNextOpening = microphone.opening !== null && microphone.request !== request
  if (!isNextOpening && !hasLiveMicrophone(stay)) endMicrophoneAudio(stay)
}

/** Takes another microphone, now or with the next switching on. */
export async function selectCabinMicrophone(deviceId: string): Promise<void> {
  if (!deviceId || deviceId.length > 1024) throw new Error('Микрофон не выбран')
  if (isAndroidPage() && deviceId !== 'default')
    throw new Error('Микрофон гарнитуры выбирает система по маршруту звонка')
  useSettings.getState().patch({ audioInputId: deviceId })
  const stay = currentStay()
  if (!stay || !isCabinRoom(stay.room)) return
  stay.microphone.choiceWaits = true
  if (stay.joining) {
    useSettings.getState().patch({ cabinMicMuted: true })
    return setMicOn(false)
  }
  if (!stay.micOn || !maySpeak(stay)) return
  const isInUse = await openMicrophone(stay, deviceId).catch((cause: unknown) => {
    throw new Error('Не удалось переключить микрофон. Проверьте устройство и разрешение.', { cause })
  })
  if (!isInUse || !stay.micOn) throw new Error('Смена микрофона отменена')
}
