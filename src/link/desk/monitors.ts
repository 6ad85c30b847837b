import type { LinkMonitor } from '@/link/desk/deskState'

/** This computer's screens; none without the desktop shell. */
export const listLinkScreens = (): Promise<LinkMonitor[]> => Promise.resolve([])
