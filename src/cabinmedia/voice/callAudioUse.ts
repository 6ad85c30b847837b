import type { Stay } from '@/cabinmedia/voice/stay'
import { startCallAudio, stopCallAudio } from '@/calls/sound/callRoute'
import { log } from '@/core/log/logger'

/** Leads the device's sound to where people expect a call, with a microphone or without. */
export function beginCallAudio(stay: Stay, microphone: boolean): void {
  if (stay.callAudio === 'talking' || (stay.callAudio === 'listening' && !microphone)) return
  stay.callAudio = microphone ? 'talking' : 'listening'
  startCallAudio(false, 'room', { microphone }).then(
    () => (stay.callAudio === 'off' ? stopCallAudio('room') : undefined),
    (error: unknown) => log.warn('call', '[room] call audio start failed', error),
  )
}

/** The microphone that it was led for didn't open. */
export function endMicrophoneAudio(stay: Stay): void {
  if (stay.callAudio !== 'talking') return
  stay.callAudio = 'off'
  beginCallAudio(stay, false)
}

export function endCallAudio(stay: Stay): void {
  if (stay.callAudio === 'off') return
  stay.callAudio = 'off'
  void stopCallAudio('room')
}
