import { useSettings } from '@/core/settings/settingsStore'
import { microphoneChangeVerdict } from '@/calls/devices/microphoneVerdict'
import { isAndroidPage } from '@/calls/devices/mediaDevices'
import { type Call, untilOver } from '@/calls/lifecycle/call'
import { emit, isGoing, tellState } from '@/calls/lifecycle/currentCall'
import { callReport } from '@/calls/report/callReport'

/** One plug makes several events. */
const SETTLE_MS = 400

/** Opens the microphone anew when the device under it was unplugged, came back or is no longer the usual one. */
export function watchMicrophone(call: Call): void {
  const devices = navigator.mediaDevices as MediaDevices | undefined
  const { media } = call
  if (!devices?.addEventListener || !media || isAndroidPage()) return
  let timer: ReturnType<typeof setTimeout> | undefined
  const isCurrent = () => isGoing(call) && call.media === media && !media.isClosed

  const check = async () => {
    if (!isCurrent()) return
    const all = await devices.enumerateDevices().catch(() => null)
    if (!all || !isCurrent()) return
    const inputs = all.filter(({ kind }) => kind === 'audioinput')
    const chosenId = useSettings.getState().audioInputId
    const verdict = microphoneChangeVerdict({ track: media.micProbeTrack(), chosenId, inputs })
    if (!verdict) return
    callReport('info', `микрофон: открываем заново (${verdict})`)
    const replaced = await media.replaceMicrophone()
    if (!isCurrent()) return
    callReport(replaced ? 'ok' : 'warn', replaced ? 'микрофон заменён' : 'микрофон заменить не вышло')
    if (replaced) listenToTrack()
    if (media.localStream) emit({ type: 'local-stream', stream: media.localStream })
    tellState(call)
  }
  const checkSoon = () => {
    clearTimeout(timer)
    timer = setTimeout(() => void check(), SETTLE_MS)
  }
  let track: MediaStreamTrack | undefined
  const listenToTrack = () => {
    track?.removeEventListener('ended', checkSoon)
    track = media.localStream?.getAudioTracks()[0]
    track?.addEventListener('ended', checkSoon)
  }
  listenToTrack()
  devices.addEventListener('devicechange', checkSoon)
  untilOver(call, () => {
    clearTimeout(timer)
    devices.removeEventListener('devicechange', checkSoon)
    track?.removeEventListener('ended', checkSoon)
  })
}
