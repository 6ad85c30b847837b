import { bareJid } from '@/core/jid'
import { observableStore } from '@/core/observableStore'
import { useSession } from '@/core/session/sessionStore'

/* Loads at the start: every row of the chat list asks for a level. */

interface ContactLevels {
  /** The account that they were asked for. */
  owner: string
  levels: ReadonlyMap<string, number>
}

const store = observableStore<ContactLevels>(() => ({ owner: '', levels: new Map() }))

export const evolutionOwner = (): string => bareJid(useSession.getState().jid)

export function publishContactLevels(owner: string, levels: ReadonlyMap<string, number>): void {
  const before = store.getState()
  const isSame =
    before.owner === owner &&
    before.levels.size === levels.size &&
    [...levels].every(([jid, level]) => before.levels.get(jid) === level)
  if (!isSame) store.setState({ owner, levels: new Map(levels) })
}

/** The level of somebody's profile, as the user's own space counts it. */
export const useContactLevel = (jid: string | undefined): number | undefined =>
  store(({ owner, levels }) => (owner && owner === evolutionOwner() ? levels.get(bareJid(jid)) : undefined))
