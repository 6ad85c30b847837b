import { observableStore } from '@/core/observableStore'

/** Whether the map of one's people lies over the main window. */
export const usePeopleMap = observableStore<boolean>(() => false)

export const openDomvaraMap = (): void => usePeopleMap.setState(true, true)
export const closeDomvaraMap = (): void => usePeopleMap.setState(false, true)
