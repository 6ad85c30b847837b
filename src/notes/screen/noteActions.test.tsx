import { expect, it } from 'vitest'
import { createNote } from '@/notes/screen/noteActions'
import { Workspace } from '@/notes/screen/workspace'

it('a new note joins the chosen folder, unless that is gone', () => {
  const workspace = new Workspace('anna@tremzor.test')
  const old = { id: 'a', title: 'План', body: '', updated: 1, folder: 'Дом/Сад' }
  workspace.show({ vault: { v: 1, notes: [old], trash: [] }, writerState: 'ready', folder: 'Дом' })
  createNote(workspace)
  expect(workspace.openNote).toMatchObject({ title: 'Новая заметка', folder: 'Дом' })

  workspace.show({ folder: 'Работа' })
  createNote(workspace)
  expect(workspace.openNote).toMatchObject({ title: 'Новая заметка 2' })
  expect(workspace.openNote).not.toHaveProperty('folder')
})
