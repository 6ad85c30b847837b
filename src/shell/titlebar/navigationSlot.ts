import { observableStore } from '@/core/observableStore'

/** The place in the title bar where the main screen puts its navigation. */
export const useNavigationSlot = observableStore<HTMLElement | null>(() => null)

export const setNavigationSlot = (element: HTMLElement | null): void => useNavigationSlot.setState(element, true)
