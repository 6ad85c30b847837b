import type { Stay } from '@/cabinmedia/voice/stay'
import { isCabinRoom } from '@/core/jid'
import { log } from '@/core/log/logger'
import { useSettings } from '@/core/settings/settingsStore'

const CABIN_SETTINGS = [
  'noiseSuppression',
  'cabinMicGain',
  'cabinAutoGainControl',
  'cabinEchoCancellation',
  'cabinVoiceThresholdAuto',
  'cabinVoiceThresholdDb',
  'cabinPtt',
] as const

function suppressNoise({ localStream }: Stay, noiseSuppression: boolean): void {
  for (const track of localStream?.getAudioTracks() ?? [])
    track
      .applyConstraints({ ...track.getConstraints(), noiseSuppression })
      .catch((error: unknown) => log.warn('call', '[room] noiseSuppression', error))
}

/** Changes are heard at once. */
export function watchMicrophoneSettings(stay: Stay): void {
  stay.cleanUps.push(
    useSettings.subscribe((now, before) => {
      if (isCabinRoom(stay.room)) {
        if (CABIN_SETTINGS.some((name) => now[name] !== before[name])) void stay.microphone.cabin?.refresh()
      } else if (now.noiseSuppression !== before.noiseSuppression) suppressNoise(stay, now.noiseSuppression !== 'off')
    }),
  )
}
