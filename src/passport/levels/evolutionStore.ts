import { observableStore } from '@/core/observableStore'
import { useSession } from '@/core/session/sessionStore'
import { bareJid } from '@/core/jid'
import type { EvolutionSnapshot } from '@/passport/levels/levelTable'

export interface EvolutionState {
  status: 'offline' | 'loading' | 'ready' | 'unavailable'
  snapshot: EvolutionSnapshot | null
}

/** The user's own record, and the account that it is of. */
export const avatarEvolutionStore = observableStore<EvolutionState & { owner: string }>(() => ({
  owner: '',
  status: 'offline',
  snapshot: null,
}))

const OFFLINE: EvolutionState = { status: 'offline', snapshot: null }
/** The first question waits for the start. */
const NOT_ASKED: EvolutionState = { status: 'loading', snapshot: null }

export function useAvatarEvolution(): EvolutionState {
  const owner = useSession(({ jid }) => bareJid(jid))
  const online = useSession(({ conn }) => conn === 'online')
  const state = avatarEvolutionStore()
  if (owner && state.owner === owner) return state
  return owner && online ? NOT_ASKED : OFFLINE
}
