import { CallTonePlayer } from '@/calls/sound/tonePlayer'
import { unlockAudio } from '@/core/notify/soundContext'

const timerSignal = new CallTonePlayer({ volume: () => 1, peak: 0.26 })

/** In a press; answers whether sound may come now. */
export const unlockTimerAudio = unlockAudio

/** Whether the signal started. */
export const playTimerFinished = (): boolean => timerSignal.play('timer-finished')

/** Whether it could sound now. */
export const timerSignalReady = (): boolean => timerSignal.ready()

export const stopTimerSound = (): void => timerSignal.stop()
