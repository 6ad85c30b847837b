import fc from 'fast-check'
import { expect, it } from 'vitest'
import { tries } from '@/core/testing/tries'
import { mergeBackup, mergeVaults } from '@/notes/store/mergeVaults'
import { type Note, type NotesVault, type TrashedNote, validateVault } from '@/notes/store/vaultFormat'

const note = (body: string, updated: number, id = 'x'): Note => ({ id, title: 'План', body, updated })
const trashed = (body: string, updated: number, deletedAt: number): TrashedNote => ({
  ...note(body, updated),
  deletedAt,
})
const vault = (notes: Note[] = [], trash: TrashedNote[] = []): NotesVault => ({ v: 1, notes, trash })
const shown = ({ notes, trash }: NotesVault) => ({
  notes: notes.map(({ title, body }) => `${title}: ${body}`),
  trash: trash.map(({ title, body }) => `${title}: ${body}`),
})

it.each([
  ['the newer text wins', vault([note('A', 5)]), vault([note('B', 6)]), { notes: ['План: B'], trash: [] }],
  [
    'of one time both stay',
    vault([note('A', 5)]),
    vault([note('B', 5)]),
    { notes: ['План: A', 'План (конфликт): B'], trash: [] },
  ],
  ['a later deletion wins', vault([note('A', 5)]), vault([], [trashed('A', 5, 6)]), { notes: [], trash: ['План: A'] }],
  ['a later edit wins', vault([note('B', 7)]), vault([], [trashed('A', 5, 6)]), { notes: ['План: B'], trash: [] }],
  [
    'a deletion that had not seen the newest text keeps it',
    vault([note('B', 90)]),
    vault([], [trashed('A', 50, 100)]),
    { notes: [], trash: ['План: A', 'План (конфликт): B'] },
  ],
  [
    'so does a later deletion',
    vault([], [trashed('B', 90, 95)]),
    vault([], [trashed('A', 50, 100)]),
    { notes: [], trash: ['План: A', 'План (конфликт): B'] },
  ],
])('%s', (_what, a, b, result) => {
  expect(shown(mergeVaults(a, b))).toEqual(result)
})

it.each([
  ['changed', vault([note('Испорчено', 50)]), ['План: Испорчено']],
  ['deleted', vault([], [trashed('Испорчено', 50, 60)]), []],
])('what a backup says of a note that was %s since lies in the trash, once', (_what, current, notes) => {
  const backup = vault([note('Дневник', 5), note('Прежняя', 5, 'y')])
  const merged = mergeBackup(current, backup, 100)
  expect(shown(merged).notes).toEqual([...notes, 'План: Прежняя'])
  expect(merged.trash[0]).toMatchObject({ title: 'План (конфликт)', body: 'Дневник', deletedAt: 100 })
  expect(validateVault(merged).status).toBe('ok')
  expect(mergeBackup(merged, backup, 200)).toEqual(merged)
})

it('what was written here before the text of a backup lies in the trash, too', () => {
  const merged = mergeBackup(vault([note('Здесь', 3)]), vault([note('На другом устройстве', 5)]), 100)
  expect(shown(merged).notes).toEqual(['План: На другом устройстве'])
  expect(merged.trash).toMatchObject([{ title: 'План (конфликт)', body: 'Здесь', deletedAt: 100 }])
})

it('a copy has the same id on every device', () => {
  const { notes } = mergeVaults(vault([note('A', 5)]), vault([note('B', 5)]))
  expect(notes[1]!.id).toBe('x:conflict:8bb5605729386cab')
})

const anyNote = fc.record({
  id: fc.constantFrom('a', 'b'),
  title: fc.constant('t'),
  body: fc.constantFrom('1', '2', '3'),
  updated: fc.nat(6),
})
const anyVault = fc
  .tuple(
    fc.uniqueArray(anyNote, { selector: ({ id }) => id }),
    fc.uniqueArray(anyNote, { selector: ({ id }) => id }),
    fc.nat(3),
  )
  .map(([notes, gone, later]) => {
    const trash = gone
      .filter(({ id }) => !notes.some((other) => other.id === id))
      .map((entry) => ({ ...entry, deletedAt: entry.updated + later }))
    return vault(notes, trash)
  })

it('no newest text is lost, and merging again adds nothing', () => {
  fc.assert(
    fc.property(anyVault, anyVault, (a, b) => {
      const merged = mergeVaults(a, b)
      expect(validateVault(merged).status).toBe('ok')
      const all = [a, b].flatMap(({ notes, trash }) => [...notes, ...trash])
      const kept = [...merged.notes, ...merged.trash]
      for (const { id, body, updated } of all)
        if (!all.some((other) => other.id === id && other.updated > updated))
          expect(kept.some((other) => other.id.startsWith(id) && other.body === body)).toBe(true)
      expect(mergeVaults(merged, a)).toEqual(merged)
      expect(mergeVaults(merged, b)).toEqual(merged)
    }),
    tries(1000),
  )
})
