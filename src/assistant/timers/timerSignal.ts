/** In a press; answers whether sound may come now. */
export const unlockTimerAudio = (): Promise<boolean> => Promise.resolve(false)

/** Whether the signal started. */
export const playTimerFinished = (): boolean => false
