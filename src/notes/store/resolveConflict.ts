import { conflictCopies, mergeVaults, sameVersion } from '@/notes/store/mergeVaults'
import { flushVault } from '@/notes/store/noteSaver'
import type { Note, NotesVault } from '@/notes/store/vaultFormat'
import {
  adoptStoredText,
  editBase,
  keepPending,
  openVault,
  pendingVault,
  readVaultState,
  type WriteStatus,
} from '@/notes/store/vaultStore'

const byId = ({ notes }: NotesVault) => new Map(notes.map((note) => [note.id, note]))

/** Puts beside the merged notes what both sides had changed since `base`, where the merge kept only the newer text. */
function keepLosers(merged: NotesVault, base: NotesVault, stored: NotesVault, ours: NotesVault): NotesVault {
  const [before, theirs] = [byId(base), byId(stored)]
  const notes = byId(merged)
  const keepCopy = conflictCopies(new Set([...merged.notes, ...merged.trash].map(({ id }) => id)))
  const isNew = (note: Note) => {
    const known = before.get(note.id)
    return !known || !sameVersion(known, note)
  }
  for (const own of ours.notes) {
    const other = theirs.get(own.id)
    if (!other || other.updated === own.updated || !isNew(own) || !isNew(other)) continue
    const loser = other.updated < own.updated ? other : own
    if (notes.get(own.id) !== loser) keepCopy(notes, loser)
  }
  return { ...merged, notes: [...notes.values()] }
}

/** Ends a conflict: what another window stored and what waits here become one vault, which is written. */
export async function resolveConflict(account: string): Promise<WriteStatus> {
  await openVault(account)
  const ours = pendingVault(account)
  const base = editBase(account)
  const { status, vault: stored } = readVaultState(account)
  if (status !== 'ok' && status !== 'missing') return 'error'
  if (!ours || !base) return flushVault(account)
  keepPending(account, keepLosers(mergeVaults(stored, ours), base.vault, stored, ours), adoptStoredText(account))
  return flushVault(account)
}
