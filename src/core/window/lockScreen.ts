import { observableStore } from '@/core/observableStore'

/** Whether the Android app shows over the phone's lock screen: whoever holds the phone may only answer the call. */
export const useLockScreen = observableStore<boolean>(() => false)
