import { expect, it } from 'vitest'
import { findLinkQueryAtCaret, insertWikiLink } from '@/notes/editor/linkAtCaret'
import { formatMarkdown } from '@/notes/reader/markdownBlocks'
import type { Inline } from '@/notes/reader/markdownInline'
import { safeExternalUrl } from '@/notes/reader/safeExternalUrl'

it.each([
  ['https://tremzor.test/а', 'https://tremzor.test/%D0%B0'],
  ['mailto:a@b.test', 'mailto:a@b.test'],
  ['http:tremzor.test'],
  ['https://a:b@tremzor.test'],
  ['https://tremzor.test/ a'],
  ['https://tremzor.test/%0a'],
  ['mailto:a@b.test?subject=x'],
  ['mailto:a@b'],
  ['javascript:alert(1)'],
  [`https://tremzor.test/${'a'.repeat(4096)}`],
])('an address that a note may open: %s', (text, safe?: string) => {
  expect(safeExternalUrl(text)).toBe(safe)
})

/** Formatted text, written with one mark for each kind of element. */
const show = (pieces: readonly Inline[]): string =>
  pieces
    .map((piece) => {
      if (typeof piece === 'string') return piece
      if (piece.kind === 'wiki') return `{${piece.target}}`
      if (piece.kind === 'link') return `<${piece.label || piece.url}>`
      if (piece.kind === 'code') return `|${piece.text}|`
      return piece.kind === 'strong' ? `+${show(piece.content)}+` : `/${show(piece.content)}/`
    })
    .join('')

it.each([
  ['**а *б* в** _г_ а_б_в', '+а /б/ в+ /г/ а_б_в'],
  ['** а** *а', '** а** *а'],
  ['`*а*` [[Б *в*]] *г [[Д*]] е*', '|*а*| {Б *в*} /г {Д*} е/'],
  [
    '[т](https://a.test) ![к](https://a.test) [т](javascript:1) [](https://a.test)',
    '<т> ![к](https://a.test) [т](javascript:1) <https://a.test/>',
  ],
  [String.raw`\*а\* \[[б]]`, '*а* [[б]]'],
])('inline: %s', (text, result) => {
  const [block] = formatMarkdown(text).blocks
  expect(block).toMatchObject({ kind: 'paragraph' })
  expect(show((block as { content: readonly Inline[] }).content)).toBe(result)
})

it('blocks, each up to its end', () => {
  const { blocks } = formatMarkdown(
    '# А #\nб\nв\n\n7. раз\n8. два\n- [x] три\n- [ ] четыре\n> д\n> е\n```\nкод\n``\n```\n\tещё\n~~~\nдо конца',
  )
  expect(blocks).toMatchObject([
    { kind: 'heading', level: 1, content: ['А'] },
    { kind: 'paragraph', content: ['б\nв'] },
    { kind: 'list', first: 7, items: [{}, {}] },
    { kind: 'list', items: [{ done: true, content: ['три'] }, { done: false }] },
    { kind: 'quote', lines: [['д'], ['е']] },
    { kind: 'code', text: 'код\n``\n' },
    { kind: 'code', text: 'ещё' },
    { kind: 'code', text: 'до конца' },
  ])
})

it('very long notes are formatted in part, and shown whole', () => {
  const long = formatMarkdown('а\n\n'.repeat(2500))
  expect(long.blocks).toHaveLength(2000)
  expect(long.rest.trimStart()).toBe('а\n\n'.repeat(500))
  expect(formatMarkdown('*'.repeat(250_000)).rest).toHaveLength(50_000)
})

it('hostile texts are formatted in one go', () => {
  const start = performance.now()
  for (const piece of ['*а ', '_*', '`` ', '[](', '[[', '> ']) formatMarkdown(piece.repeat(30_000))
  expect(performance.now() - start).toBeLessThan(3000)
})

it.each([
  ['а [[б|', 'б'],
  ['[[б|в]] г', 'б'],
  ['[[б]|', undefined],
  ['[[[б|', undefined],
  [String.raw`\[[б|`, undefined],
  ['`[[б|` ', undefined],
  [`[[${'б'.repeat(257)}|`, undefined],
])('a link that is being typed: %s', (text, query) => {
  const caret = text.indexOf('|')
  expect(findLinkQueryAtCaret(text.replace('|', ''), caret)?.query).toBe(query)
})

it('a link goes only where it is one', () => {
  expect(insertWikiLink('слово', { start: 5, end: 5 }, ' План ')).toEqual({ body: 'слово [[План]]', caret: 14 })
  expect(insertWikiLink('`код`', { start: 2, end: 2 }, 'План')).toBeUndefined()
  expect(insertWikiLink('[]', { start: 1, end: 1 }, 'План')).toBeUndefined()
})
