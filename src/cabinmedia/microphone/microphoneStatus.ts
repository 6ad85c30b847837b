import type { MicrophoneProcessing } from '@/cabinmedia/microphone/cabinMicPreferences'

/** What has come of the user's choices, for the controls. */
export interface MicrophoneProcessingStatus extends Record<keyof MicrophoneProcessing, boolean | null> {
  active: boolean
  /** The members get the processed voice. */
  gainSupported: boolean
  gainApplied: number | null
  processing: 'idle' | 'applying' | 'failed' | 'applied' | 'partial'
  thresholdAvailable: boolean
  message: string
}

export const idleMicrophoneStatus: MicrophoneProcessingStatus = {
  active: false,
  gainSupported: false,
  gainApplied: null,
  processing: 'idle',
  autoGainControl: null,
  echoCancellation: null,
  noiseSuppression: null,
  thresholdAvailable: false,
  message: 'Настройки применятся к микрофону при входе в голос',
}

interface Reading {
  wanted: MicrophoneProcessing & { gain: number }
  /** What the device says of itself. */
  reported: MediaTrackSettings
  busy: boolean
  refused: boolean
  processed: boolean
  gated: boolean
}

const FLAGS = ['autoGainControl', 'echoCancellation', 'noiseSuppression'] as const

function outcome({ busy, refused, processed }: Reading, confirmed: boolean) {
  if (busy) return { processing: 'applying', message: 'Применяем настройки микрофона' } as const
  const processing = refused ? 'failed' : processed && confirmed ? 'applied' : 'partial'
  if (!processed) return { processing, message: 'Усиление недоступно – используется исходный микрофон' } as const
  if (refused) return { processing, message: 'Не все настройки обработки удалось применить' } as const
  return {
    processing,
    message: confirmed ? 'Настройки микрофона применены' : 'Устройство не подтвердило все настройки обработки',
  } as const
}

export function microphoneStatus(reading: Reading): MicrophoneProcessingStatus {
  const { wanted, reported, processed, gated } = reading
  const flags = FLAGS.map((name) => {
    const value: unknown = reported[name]
    return [name, typeof value === 'boolean' ? value : null] as const
  })
  const confirmed = flags.every(([name, value]) => value === wanted[name])
  return {
    active: true,
    gainSupported: processed,
    gainApplied: processed ? wanted.gain : null,
    ...(Object.fromEntries(flags) as Record<keyof MicrophoneProcessing, boolean | null>),
    thresholdAvailable: gated && processed,
    ...outcome(reading, confirmed),
  }
}
