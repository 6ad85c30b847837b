import { expect, it } from 'vitest'
import type { Note } from '@/notes/store/vaultFormat'
import { maskCode } from '@/notes/text/codeMask'
import { noteContext } from '@/notes/text/noteContext'
import { noteSnippet } from '@/notes/text/noteSnippet'
import { searchNotes } from '@/notes/text/noteSearch'
import { noteOutline } from '@/notes/text/outline'
import { moveNote, renameNote } from '@/notes/text/renameNote'
import { noteTags } from '@/notes/text/tags'
import { parseWikiLinks } from '@/notes/text/wikiLinks'

const note = (title: string, body = '', folder?: string, id = `${folder ?? ''}/${title}`): Note => ({
  id,
  title,
  body,
  updated: 5,
  ...(folder && { folder }),
})

/** The text with its code replaced by dots. */
const masked = (text: string) => text.replaceAll(/[^]/g, (char, at: number) => (maskCode(text)[at] ? '.' : char))

it.each([
  ['a `b` c', 'a ... c'],
  ['`a ``b` c`', '....... c`'],
  [String.raw`\`a\` b`, String.raw`\`a\` b`],
  ['``` js\ncode\n``\n```\ntext', '...................text'],
  ['```a`b\ntext', '```a`b\ntext'],
  ['~~~ `\ncode', '..........'],
  ['> - ```\n> code\n> ```\ntext', '.....................text'],
  ['    code\ntext', '.........text'],
])('code: %j', (text, result) => {
  expect(masked(text)).toBe(result)
})

it.each([
  ['[[ План ]] и [[Б]]', ['План', 'Б']],
  ['[[[a]] [[b]]] [[c[d]] [[e]]', ['e']],
  [String.raw`\[[a]] [[]] [[b]]`, ['b']],
  ['[[a\nb]] [[c]]', ['c']],
  ['`[[a]]` [[b]]\n```\n[[c]]', ['b']],
])('links: %j', (text, targets) => {
  expect(parseWikiLinks(text).map(({ target }) => target)).toEqual(targets)
})

it('tags and headings are none in code, in words or without a blank', () => {
  expect(noteTags('#Работа a#b ## #-x `#code` #план-2\n#работа')).toEqual(['план-2', 'работа'])
  const outline = noteOutline('## План ##\r\n#нет\n####### нет\n```\n# код\n```\n # C#\n# ')
  expect(outline.map(({ text, level }) => [text, level])).toEqual([
    ['План', 2],
    ['C#', 1],
  ])
})

const bodies = (change: ReturnType<typeof renameNote>) => change.ok && change.notes.map(({ body }) => body)

it('a new name reaches every link that meant this note alone', () => {
  const notes = [note('Old', '', 'F'), note('A', '[[old]] [[ F/Old ]] [[f/old.md]] `[[Old]]` [[X]]'), note('B')]
  const renamed = renameNote(notes, 'F/Old', ' New ', 3)
  expect(bodies(renamed)).toEqual(['', '[[New]] [[ F/New ]] [[F/New.md]] `[[Old]]` [[X]]', ''])
  expect(renamed).toMatchObject({
    changedIds: ['F/Old', '/A'],
    notes: [{ title: 'New', updated: 6 }, { updated: 6 }, notes[2]],
  })
  expect(renameNote(notes, 'F/Old', 'b')).toEqual({ ok: false, reason: 'duplicate-title', conflictingIds: ['/B'] })

  const twins = [note('Old', '', 'F'), note('Old', '', 'G'), note('A', '[[Old]] [[G/Old]]')]
  expect(renameNote(twins, 'G/Old', 'New')).toMatchObject({ ambiguousIncoming: 1, rewrittenLinks: 1 })
})

it('a move changes links by path, and none by title', () => {
  const notes = [note('A'), note('B', '[[A]] [[A.md]]')]
  const moved = moveNote(notes, '/A', 'X')
  expect(bodies(moved)).toEqual(['', '[[A]] [[X/A.md]]'])
  const inFolder = [note('A', '', 'X'), note('B', '[[x/a]]')]
  expect(bodies(moveNote(inFolder, 'X/A', ''))).toEqual(['', '[[A]]'])
  expect(moveNote([note('A'), note('a', '', 'X')], '/A', 'X')).toMatchObject({ reason: 'duplicate-path' })
})

it('search: titles first, then texts; words and tags must all be there', () => {
  const notes = [note('Дом', 'план #дом'), note('План', '', 'X'), note('План дома', '#дом план'), note('constructor')]
  const found = (query: string) => searchNotes(notes, query).hits.map(({ title, score }) => [title, score])
  expect(found('план')).toEqual([
    ['План', 100],
    ['План дома', 70],
    ['Дом', 10],
  ])
  expect(found('#Дом план')).toEqual([
    ['План дома', 70],
    ['Дом', 10],
  ])
  expect(found('')).toHaveLength(4)
  expect(searchNotes(notes, '#').error).toBe('Неверный тег – проверьте текст после #')
  expect(searchNotes(notes, 'title:x').error).toBe('Фильтр не поддерживается – используйте #тег')
})

it('a snippet begins a little before the word', () => {
  expect(noteSnippet(`${'я'.repeat(99)}\n\nслово${' а'.repeat(200)}`, ['слово'])).toMatch(/^…я{35} слово а.*…$/)
  expect(noteSnippet('🙂'.repeat(200), [])).toBe(`${'🙂'.repeat(148)}…`)
})

it('what stands around a note: its links, who links to it, its headings', () => {
  const notes = [note('A', '# Глава\n[[b]] [[B]] [[Нет]] [[constructor]]'), note('B', '[[A]] [[B]]')]
  expect(noteContext(notes, '/A')).toMatchObject({
    outgoing: [
      { target: 'b', resolution: { kind: 'resolved', id: '/B' } },
      { target: 'Нет', resolution: { kind: 'missing' } },
      { target: 'constructor', resolution: { kind: 'missing' } },
    ],
    backlinks: [{ id: '/B' }],
    outline: [{ text: 'Глава' }],
  })
})

it('hostile texts are read in one go', () => {
  const long = 100_000
  const start = performance.now()
  for (const text of [
    '[['.repeat(long),
    `[[\n`.repeat(long),
    '`'.repeat(long) + ' `'.repeat(long),
    `# a${' '.repeat(long)}b`,
    `#${' #'.repeat(long)}`,
    '> '.repeat(long),
  ]) {
    parseWikiLinks(text)
    noteTags(text)
    noteOutline(text)
  }
  expect(performance.now() - start).toBeLessThan(3000)
})
