/*
 * Checks two rules of the note actions on a real Workspace whose state is set by hand, without
 * opening a vault: where a new note goes and what it is called, and how long a refused title
 * counts as a failed save.
 */
import { expect, it } from 'vitest'
import { createNote } from '@/notes/screen/noteActions'
import { Workspace } from '@/notes/screen/workspace'

it('a new note joins the chosen folder, unless that is gone', () => {
  const workspace = new Workspace('anna@tremzor.test')
  // No note lies in "Дом" itself, only in its subfolder, and that is enough for the folder to
  // stand.
  const old = { id: 'a', title: 'План', body: '', updated: 1, folder: 'Дом/Сад' }
  workspace.show({ vault: { v: 1, notes: [old], trash: [] }, writerState: 'ready', folder: 'Дом' })
  createNote(workspace)
  expect(workspace.openNote).toMatchObject({ title: 'Новая заметка', folder: 'Дом' })

  // No note is in this folder, so the new one gets none. The first new note has taken the plain
  // title, so counting starts at 2.
  workspace.show({ folder: 'Работа' })
  createNote(workspace)
  expect(workspace.openNote).toMatchObject({ title: 'Новая заметка 2' })
  expect(workspace.openNote).not.toHaveProperty('folder')
})

it('warns of a title that could not be saved only until it is dropped', () => {
  const workspace = new Workspace('anna@tremzor.test')
  const notes = ['План', 'Дом'].map((title) => ({ id: title, title, body: '', updated: 1 }))
  workspace.show({ vault: { v: 1, notes, trash: [] }, writerState: 'ready', storageState: 'ok' })
  // Goes through both ways out of a refused title: typing the note's own title back, and dropping
  // the edit.
  for (const last of ['План', undefined]) {
    workspace.show({ titleEdit: { id: 'План', value: 'Дом' }, saveState: 'error', pending: true }) // as a flush left it
    // "Дом" belongs to the other note, so the commit is refused and the error stays.
    expect(workspace.commitTitle()).toBe(false)
    expect(workspace.state.saveState).toBe('error')
    if (last) workspace.show({ titleEdit: { id: 'План', value: last } })
    if (last) expect(workspace.commitTitle()).toBe(true)
    else workspace.dropTitle()
    expect(workspace.state).toMatchObject({ saveState: 'ok', pending: false, titleEdit: undefined })
  }
})
