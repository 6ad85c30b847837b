import { expect, it } from 'vitest'
import { IMPORT_MAX_FILE_BYTES, type ImportSource, mergeMarkdownImport } from '@/notes/import/mergeMarkdownImport'
import type { Note, NotesVault } from '@/notes/store/vaultFormat'

const note = (title: string, body: string, folder?: string): Note => ({
  id: `${folder ?? ''}/${title}`,
  title,
  body,
  updated: 1,
  ...(folder && { folder }),
})
const vault: NotesVault = {
  v: 1,
  notes: [note('План', 'раз\nдва'), note('Дом', 'дом', 'Быт')],
  trash: [{ ...note('Старое', 'старое'), deletedAt: 5 }],
}
const file = (path: string, body = 'текст'): ImportSource => ({ path, body, updated: 7 })

it.each([
  ['a new file keeps its folder', [file('А/Б.MD')], { added: 1 }, ['План', 'Быт/Дом', 'А/Б']],
  ['line ends make no difference', [file('план.md', '\uFEFFраз\r\nдва')], { unchanged: 1 }, undefined],
  ['a loose note finds its folder', [file('Наука/План.md', 'раз\nдва')], { placed: 1 }, ['Наука/План', 'Быт/Дом']],
  [
    'two folders for one note',
    [file('А/План.md', 'раз\nдва'), file('Б/План.md', 'раз\nдва')],
    ['ambiguous-existing', 'ambiguous-existing'],
    undefined,
  ],
  ['another folder', [file('А/Дом.md', 'дом')], ['different-folder'], undefined],
  [
    'another text',
    [file('План.md', 'три'), file('А/план.md', 'три')],
    ['different-content', 'different-content'],
    undefined,
  ],
  ['in the trash', [file('Старое.md', 'старое')], ['trashed-note'], undefined],
  [
    'twice in one place',
    [file('а.md', '1'), file('А.markdown', '2')],
    ['duplicate-source', 'duplicate-source'],
    undefined,
  ],
  [
    'no path, no text',
    [file('../а.md'), file('а//б.md'), file('а.txt'), { path: 'б.md', body: undefined }],
    ['invalid-path', 'invalid-path', 'unsupported-file', 'unsupported-file'],
    undefined,
  ],
  ['too large by a byte', [file('а.md', 'x'.repeat(IMPORT_MAX_FILE_BYTES + 1))], ['source-too-large'], undefined],
])('import: %s', (_what, files, outcome, places) => {
  const result = mergeMarkdownImport(vault, files)
  if (Array.isArray(outcome)) expect(result.conflicts.map(({ reason }) => reason)).toEqual(outcome)
  else expect(result).toMatchObject({ ...outcome, conflicts: [] })
  if (places)
    expect(result.vault.notes.map(({ folder, title }) => (folder ? `${folder}/${title}` : title))).toEqual(places)
  else expect(result.vault).toBe(vault)
})
