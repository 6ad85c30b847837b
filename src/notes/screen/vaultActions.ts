/*
 * Carries out what concerns the whole vault: retries, the question about old notes, export and
 * import. A title being typed lives outside the vault, so saving, adopting, exporting and
 * importing try to commit it first. Results that come after an await are shown only if the
 * workspace is still open.
 */
import { reportLocalError } from '@/core/log/errorJournal'
import type { ExportFormat } from '@/notes/export/notesExport'
import { isStorageBlocked, type Workspace } from '@/notes/screen/workspace'
import { adoptLegacy, declineLegacy, legacyDeclined, legacyQuestion, reaskLegacy } from '@/notes/store/legacyNotes'
import { resolveConflict } from '@/notes/store/resolveConflict'
import type { NotesVault } from '@/notes/store/vaultFormat'
import { hasPendingVault, openVault, ownsVaultWriter, readCurrentVault, readVaultState } from '@/notes/store/vaultStore'
import { showMissingPart } from '@/core/notify/showFailure'
import { loadPart } from '@/core/partMissing'

/* What the user does with all notes at once, and when something went wrong with them. */

export async function retryStorage(workspace: Workspace): Promise<void> {
  const { account } = workspace
  // The rejection is dropped because readVaultState tells the outcome below.
  await openVault(account).catch(() => {})
  if (!workspace.isOpen) return
  const { status } = readVaultState(account)
  workspace.show({ storageState: status })
  if (status !== 'ok' && status !== 'missing') return
  workspace.follow(readCurrentVault(account))
  await workspace.requestWriter()
}

/** Tries a save again. A conflict ends with the notes of both windows. */
export async function retrySave(workspace: Workspace): Promise<void> {
  const { account, state } = workspace
  if (!workspace.commitTitle()) return
  // With nothing pending there is no write to repeat; a lease granted anew rereads the vault and
  // sets saveState to 'ok'.
  if (!hasPendingVault(account)) return workspace.requestWriter()
  if (state.saveState !== 'conflict') return void workspace.saver?.flush()
  const status = await resolveConflict(account).catch(() => 'error' as const)
  if (workspace.isOpen && status === 'error') workspace.show({ storageState: readVaultState(account).status })
}

/**
 * Shared by all workspaces of this window: a second answer is refused while an adoption runs.
 */
let adopting = false

export async function answerLegacyQuestion(workspace: Workspace, yes: boolean): Promise<void> {
  const { account } = workspace
  if (workspace.blocked || adopting || !workspace.commitTitle()) return
  workspace.saver?.flush()
  if (yes) {
    adopting = true
    const status = await adoptLegacy(account, () => workspace.isOpen && workspace.isSameAccount)
    adopting = false
    if (!workspace.isOpen) return
    workspace.show({ saveState: status })
    if (status !== 'ok') return
    workspace.follow(readCurrentVault(account))
  } else declineLegacy(account)
  // Read back instead of assumed: after a refusal it is true only if the mark could be stored.
  workspace.show({ legacyAsked: false, legacyRefused: legacyDeclined(account) })
}

export function reaskLegacyQuestion(workspace: Workspace): void {
  reaskLegacy(workspace.account)
  workspace.show({ legacyRefused: false, legacyAsked: legacyQuestion(workspace.account) })
}

export async function exportNotes(workspace: Workspace, format: ExportFormat): Promise<void> {
  const { account, state } = workspace
  const blocked = isStorageBlocked(state)
  // Blocked storage still allows an export when a pending vault or a typed title would otherwise
  // have no way out.
  if (blocked && !hasPendingVault(account) && !state.titleEdit) return
  const isNormal = !blocked && state.saveState !== 'conflict' && state.writerState === 'ready'
  // A title that can't be committed stops the export only in the normal state; otherwise the typed
  // title goes into the exported copy below.
  if (!workspace.commitTitle() && isNormal) return
  workspace.saver?.flush()
  workspace.show({ exportOpen: false })
  // Read anew, since commitTitle may have replaced the vault. A titleEdit left here wasn't
  // committed: a note 'Old' being renamed to 'New' is exported as 'New', while the vault keeps
  // 'Old'.
  const { vault, titleEdit } = workspace.state
  const notes = vault.notes.map((note) => (note.id === titleEdit?.id ? { ...note, title: titleEdit.value } : note))
  const isWanted = () => workspace.isOpen && workspace.isSameAccount
  const fail = () => {
    if (!isWanted()) return
    reportLocalError('zozazud', 'export')
    workspace.show({ exportMessage: 'Не выгрузилось' })
  }
  try {
    const { saveExport } = await loadPart(import('@/notes/export/notesExport'))
    if (!isWanted()) return
    const { ok, canceled, error } = await saveExport(notes, format)
    if (!ok && !canceled && error !== 'canceled') fail()
    else if (isWanted()) workspace.show({ exportMessage: '' })
  } catch (error) {
    showMissingPart(error)
    fail()
  }
}

/** Takes an import, unless the notes changed since its preview. */
export function applyImport(workspace: Workspace, base: NotesVault, next: NotesVault): boolean {
  if (workspace.blocked || !workspace.isSameAccount || !ownsVaultWriter(workspace.account)) return false
  // Compares the objects, not their contents. The title is committed first, so a rename it causes
  // replaces the vault and the import is refused.
  if (!workspace.commitTitle() || workspace.state.vault !== base) return false
  workspace.applyVault(next)
  workspace.saver?.flush()
  // openNote already searches the imported vault, so the selection moves only if its note is gone;
  // an empty vault selects nothing.
  if (!workspace.openNote) workspace.show({ selectedId: next.notes[0]?.id ?? '' })
  return true
}
