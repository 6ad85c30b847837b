/*
 * Applies changed voice settings at once and saves them. The record is changed first, then the
 * devices that the change touches are opened again. The answer is that of the last step that
 * mattered: a failed microphone or a camera restart comes before the result of saving.
 */
import { saveShuttle, startCamera } from '@/domvara/ports'
import { held } from '@/domvara/state/heldBeside'
import type { VoiceSettings } from '@/domvara/state/records'
import { getShuttleState, setShuttleState } from '@/domvara/state/shuttleState'
import { savedOr, type ShuttleResult } from '@/domvara/state/shuttleResult'
import { restartMicrophone } from '@/domvara/voice/transmission'

/**
 * Only these fields need the microphone opened again; a change of the output or the sounds leaves
 * it running.
 */
const MICROPHONE = ['inputId', 'noiseSuppression', 'echoCancellation', 'autoGainControl'] as const

export async function applyVoiceSettings(patch: Partial<VoiceSettings>): Promise<ShuttleResult> {
  const before = getShuttleState().voice
  const voice = { ...before, ...patch }
  setShuttleState({ voice })
  // Saving starts here and isn't waited for, so a slow disk doesn't hold up the devices.
  const saved = savedOr(saveShuttle(), 'Настройки применены, но не сохранились на устройстве.')
  if (held.microphone && MICROPHONE.some((field) => voice[field] !== before[field])) {
    const restarted = await restartMicrophone()
    if (!restarted.ok) return restarted
  }
  if (voice.cameraId !== before.cameraId && getShuttleState().cameraOn) return startCamera()
  return saved
}
