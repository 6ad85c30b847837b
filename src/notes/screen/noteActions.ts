/*
 * Carries out what the user does with notes: opening, linking, creating, editing, moving, deleting
 * and restoring. A change builds a new vault from the present one and hands it to applyVault, or
 * to applyText for typing; workspace.show then sets what is on the screen. The vault is read after
 * commitTitle, because the commit can change the notes, and one read earlier would put the old
 * title back. Writing actions end early while the workspace is blocked, but opening and going back
 * to the list don't ask for that.
 */
import { showToast } from '@/core/notify/toast'
import { isLinkableTitle, linkFormFor, moveNote } from '@/notes/text/renameNote'
import { buildTitleIndex, resolveNoteTarget } from '@/notes/text/titleIndex'
import { cannotBeLinked, linkKey } from '@/notes/text/wikiLinks'
import { insertWikiLink } from '@/notes/editor/linkAtCaret'
import type { LinkAnswer, LinkRequest } from '@/notes/editor/NoteSourceEditor'
import { shownText } from '@/notes/editor/textAreaPositions'
import { inFolder } from '@/notes/folders/folderList'
import { newNote, nextNoteTimestamp, restoreNote, trashNote } from '@/notes/store/noteChanges'
import type { Note, NotesVault } from '@/notes/store/vaultFormat'
import type { TextSelection, Workspace } from '@/notes/screen/workspace'

/* What the user does with the notes. Each begins with the title that is being typed: it may not be valid yet. */

const replaceNote = (vault: NotesVault, changed: Note): NotesVault => ({
  ...vault,
  notes: vault.notes.map((note) => (note.id === changed.id ? changed : note)),
})

/**
 * An id without a note changes nothing on the screen. Without a selection the mode stays, so a
 * reader goes on reading; with one it turns to writing, where a place can be marked. A request
 * left from an earlier opening is overwritten either way.
 */
export function openNote(workspace: Workspace, id: string, selection?: Omit<TextSelection, 'id'>): void {
  if (!workspace.commitTitle() || !workspace.state.vault.notes.some((note) => note.id === id)) return
  workspace.show({
    selectedId: id,
    trashOpen: false,
    pane: 'note',
    view: 'note',
    linkChoice: undefined,
    renameMessage: '',
    selection: selection && { id, start: selection.start, end: selection.end },
    ...(selection && { mode: 'source' }),
  })
}

export function backToList(workspace: Workspace): boolean {
  if (!workspace.commitTitle()) return false
  // Comes after the commit, so that the new title is part of what is written out.
  workspace.saver?.flush()
  workspace.show({ pane: 'list', view: 'note', linkChoice: undefined, linksOpen: false })
  return true
}

export function followLink(workspace: Workspace, target: string): void {
  if (!workspace.commitTitle()) return
  // The index is built after the commit, since the rename just made can decide whether this target
  // leads to a note.
  const resolution = resolveNoteTarget(buildTitleIndex(workspace.state.vault.notes), target)
  if (resolution.kind === 'resolved') openNote(workspace, resolution.id)
  else workspace.show({ linkChoice: target, linksOpen: true, pane: 'note', view: 'note' })
}

export function createFromChoice(workspace: Workspace, target: string): void {
  if (workspace.blocked || !workspace.commitTitle()) return
  const { vault } = workspace.state
  // The note may have come up since the choice was shown. followLink then opens it, or shows the
  // choice again if there are several.
  if (resolveNoteTarget(buildTitleIndex(vault.notes), target).kind !== 'missing') return followLink(workspace, target)
  const title = target.trim()
  // A blank title, or one that no link can name, makes no note: the link that was pressed could
  // never lead to it.
  if (!title || cannotBeLinked(title)) return
  const note = { ...newNote(), title }
  workspace.applyVault({ ...vault, notes: [note, ...vault.notes] })
  // Works only after applyVault, as openNote ignores an id that the vault doesn't hold. It also
  // clears the choice.
  openNote(workspace, note.id)
  workspace.show({ mode: 'source' })
}

/** A new note, named after what was searched for if that is free. */
export function createNote(workspace: Workspace, text = ''): void {
  if (workspace.blocked || !workspace.commitTitle()) return
  const { vault, folder } = workspace.state
  // Compared by linkKey and not letter by letter, so titles that are the same to a link count as
  // taken.
  const taken = new Set(vault.notes.map(({ title }) => linkKey(title)))
  const note = newNote()
  let title = isLinkableTitle(text) && !taken.has(linkKey(text)) ? text.trim() : note.title
  // With "Новая заметка" and "Новая заметка 2" taken, the loop ends at "Новая заметка 3". A title
  // from the search was found free just before, so it passes without a number.
  for (let count = 2; taken.has(linkKey(title)); count++) title = `${note.title} ${count}`
  // The list shows all notes once the chosen folder is gone.
  const stands = folder && vault.notes.some((other) => inFolder(folder, other.folder))
  // The new note goes first in the list. Without a standing folder the property is left out
  // altogether and not set to undefined.
  workspace.applyVault({ ...vault, notes: [{ ...note, title, ...(stands && { folder }) }, ...vault.notes] })
  // nameNote makes the title field take the focus with its text selected, so the first key
  // replaces the given name.
  workspace.show({
    selectedId: note.id,
    nameNote: note.id,
    trashOpen: false,
    pane: 'note',
    view: 'note',
    mode: 'source',
    linkChoice: undefined,
    renameMessage: '',
  })
}

export function updateOpenNote(workspace: Workspace, body: string): void {
  const note = workspace.openNote
  // Compared in the form that the field shows, so a stored body that differs only in that form
  // isn't rewritten, and an unchanged text gets no new time.
  if (!note || workspace.blocked || shownText(note.body) === body) return
  try {
    const changed = { ...note, body, updated: nextNoteTimestamp(note.updated) }
    // The title isn't committed on this path: the text is saved beside a title that may still be
    // in the making.
    workspace.applyText(replaceNote(workspace.state.vault, changed))
  } catch {
    workspace.show({ saveState: 'error' })
  }
}

export function moveOpenNote(workspace: Workspace, folder: string): boolean {
  const note = workspace.openNote
  if (!note || workspace.blocked || !workspace.commitTitle()) return false
  const { vault } = workspace.state
  // Reports a refusal as a value: a taken name gets its own message, any other reason the general
  // one. The caller gets false and the vault stays as it was.
  const moved = moveNote(vault.notes, note.id, folder)
  if (!moved.ok) {
    const taken = moved.reason === 'duplicate-path'
    const renameMessage = taken ? 'В этой папке уже есть заметка с таким названием.' : 'Не удалось переместить заметку.'
    workspace.show({ renameMessage })
    return false
  }
  // A move that changes no note isn't written.
  if (moved.changedIds.length > 0) workspace.applyVault({ ...vault, notes: moved.notes })
  // The move stands even when links have become ambiguous; their count is only shown. Without a
  // count the message is cleared.
  const { ambiguousIncoming } = moved
  workspace.show({ renameMessage: ambiguousIncoming ? `Проверьте неоднозначные ссылки: ${ambiguousIncoming}` : '' })
  return true
}

/** Puts a link into the open note, and makes the note that it leads to if that is new. */
export function insertNoteLink(workspace: Workspace, request: LinkRequest): LinkAnswer {
  const { sourceBody, range, target } = request
  if (workspace.blocked || !workspace.openNote || !workspace.commitTitle())
    return { error: 'Сначала завершите правку названия.' }
  // Read again after the commit: a note taken before it would carry the old title back into the
  // vault.
  const note = workspace.openNote
  const { vault } = workspace.state
  // The range was measured in sourceBody, and in any other text it would point to the wrong place.
  if (note?.body !== sourceBody) return { error: 'Текст изменился. Откройте выбор заметки снова.' }
  const index = buildTitleIndex(vault.notes)
  const linked = 'id' in target ? vault.notes.find(({ id }) => id === target.id) : undefined
  // A new note is linked by its trimmed title, an existing one by the form that linkFormFor gives
  // for it. A note that has gone since gives no form and ends at the next check.
  const form = 'title' in target ? target.title.trim() : linked && linkFormFor(index, linked)
  if (!form || !isLinkableTitle(form)) return { error: 'Укажите название заметки.' }
  const resolution = resolveNoteTarget(index, form)
  // Tests the link before it is written. For an existing note the form must lead to exactly that
  // id; for a new one it must lead nowhere yet, or the link would open another note.
  const stands =
    'id' in target ? resolution.kind === 'resolved' && resolution.id === target.id : resolution.kind === 'missing'
  if (!stands) return { error: 'Название изменилось или повторяется. Выберите заметку снова.' }
  const inserted = insertWikiLink(note.body, range, form)
  if (!inserted) return { error: 'В этом месте нельзя вставить ссылку. Поставьте курсор в обычный текст.' }
  try {
    const changed = { ...note, body: inserted.body, updated: nextNoteTimestamp(note.updated) }
    const next = replaceNote(vault, changed)
    const made = 'title' in target ? [{ ...newNote(), title: form }] : []
    // The link and the new note go in by one call, so there is no state in which the link stands
    // without its note.
    workspace.applyVault({ ...next, notes: [...made, ...next.notes] })
    return inserted
  } catch {
    return { error: 'Не удалось обновить заметку.' }
  }
}

export function trashOpenNote(workspace: Workspace): void {
  const note = workspace.openNote
  if (!note || workspace.blocked || !workspace.commitTitle()) return
  try {
    const vault = trashNote(workspace.state.vault, note.id)
    // The first note that is left becomes the open one. When none is left, the list is shown,
    // since there is nothing to open. The toast keeps the id of the deleted note, because the
    // selection has moved on by the time it is pressed.
    workspace.applyVault(vault)
    workspace.show({
      renameMessage: '',
      selectedId: vault.notes[0]?.id ?? '',
      linkChoice: undefined,
      ...(vault.notes.length === 0 && { pane: 'list' }),
    })
    // A key or a press that was meant for something else may have done it, and another note stands there already.
    showToast('Заметка в корзине', {
      sticky: false,
      patient: false,
      until: workspace.closed.subscribe,
      action: { label: 'Вернуть', onClick: () => restoreFromTrash(workspace, note.id) },
    })
  } catch {
    workspace.show({ saveState: 'error' })
  }
}

export function restoreFromTrash(workspace: Workspace, id: string): void {
  if (workspace.blocked || !workspace.commitTitle()) return
  try {
    // The note must be back in the vault before it is selected, or the screen would look for an id
    // that isn't there. If restoring throws, the selection stays and the save state shows the
    // error.
    workspace.applyVault(restoreNote(workspace.state.vault, id))
    workspace.show({ selectedId: id, trashOpen: false, pane: 'note', view: 'note' })
  } catch {
    workspace.show({ saveState: 'error' })
  }
}
