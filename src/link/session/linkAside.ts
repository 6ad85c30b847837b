import { observableStore } from '@/core/observableStore'

/** Whether the session that fills the program's window makes way for a chat, until the user goes back to it. */
export const useLinkAside = observableStore<{ isAside: boolean }>(() => ({ isAside: false }))
