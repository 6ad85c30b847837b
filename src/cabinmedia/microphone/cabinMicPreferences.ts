import type { Settings } from '@/core/settings/defaults'
import { normalizeCabinMicGain, normalizeVoiceThresholdDb } from '@/core/settings/normalize'

/** What the microphone's driver is asked for. */
export type MicrophoneProcessing = Record<'autoGainControl' | 'echoCancellation' | 'noiseSuppression', boolean>

/** How the user wants to be heard in cabins. */
export interface CabinMicPreferences extends MicrophoneProcessing {
  /** 0 to 3. */
  gain: number
  voiceThresholdAuto: boolean
  /** In dB, for a threshold of one's own. */
  voiceThresholdDb: number
  pushToTalk: boolean
}

export const cabinMicPreferences = (settings: Partial<Settings>): CabinMicPreferences => ({
  gain: normalizeCabinMicGain(settings.cabinMicGain),
  autoGainControl: settings.cabinAutoGainControl === true,
  echoCancellation: settings.cabinEchoCancellation !== false,
  noiseSuppression: settings.noiseSuppression !== 'off',
  voiceThresholdAuto: settings.cabinVoiceThresholdAuto !== false,
  voiceThresholdDb: normalizeVoiceThresholdDb(settings.cabinVoiceThresholdDb),
  pushToTalk: settings.cabinPtt === true,
})
