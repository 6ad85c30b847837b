import { perAccountStore } from '@/core/account/perAccount'

/** Whether the map of one's people lies over the main window. */
export const usePeopleMap = perAccountStore<boolean>(() => false)

export const openDomvaraMap = (): void => usePeopleMap.setState(true, true)
export const closeDomvaraMap = (): void => usePeopleMap.setState(false, true)
