/*
 * The tests pin the file names an export hands out and the text of the files, both as one note and
 * as a joined bundle.
 */
import { expect, it } from 'vitest'
import { archiveNames } from '@/notes/export/archiveNames'
import { bundleMarkdown, noteToMarkdown } from '@/notes/export/notesExport'
import type { Note } from '@/notes/store/vaultFormat'

/**
 * The title doubles as the id, so two notes here may share an id. An `updated` of 0 stands for no
 * time, and no `updated` line is written.
 */
const note = (title: string, folder?: string): Note => ({ id: title, title, body: 'текст', updated: 0, folder })

// Names collide without regard to case, folder names too: `a?` and `a*` both become `a_`, so the
// second turns into `a_ (2)`.
it('every note gets a name of its own that all systems take', () => {
  const notes = [
    note('План'),
    note('план'),
    note('План', 'Дом'),
    note('Дом'),
    note('con'),
    note('COM1.txt'),
    note('..  '),
    note('a/b:c#'),
    note('я'.repeat(100)),
    note('X', 'a?'),
    note('X', 'a*'),
  ]
  expect([...archiveNames(notes).values()]).toEqual([
    'План.md',
    'план (2).md',
    'Дом/План.md',
    'Дом.md',
    '_con.md',
    '_COM1.txt.md',
    'без названия.md',
    'a_b_c_.md',
    `${'я'.repeat(80)}.md`,
    'a_/X.md',
    'a_ (2)/X.md',
  ])
})

it('what a file says about its note', () => {
  expect(noteToMarkdown({ ...note('"А"', 'Дом'), updated: 1 })).toBe(
    '---\ntitle: "\\"А\\""\nid: "\\"А\\""\nfolder: "Дом"\nupdated: 1970-01-01T00:00:00.001Z\n---\n\nтекст',
  )
  expect(bundleMarkdown([note('А'), note(' ')])).toBe('# А\n\nтекст\n\n---\n\n# без названия\n\nтекст\n')
})
