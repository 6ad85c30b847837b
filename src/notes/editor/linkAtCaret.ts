import { isLinkableTitle } from '@/notes/text/renameNote'
import { isEscapedAt, maskCode } from '@/notes/text/codeMask'
import { cannotBeLinked, parseWikiLinks } from '@/notes/text/wikiLinks'

export interface TextRange {
  start: number
  end: number
}

const LONGEST_QUERY = 256

/** The link that is being typed: its range, and what is typed of it. */
export function findLinkQueryAtCaret(text: string, caret: number): (TextRange & { query: string }) | undefined {
  if (caret < 2 || caret > text.length) return undefined
  const start = text.lastIndexOf('[[', caret - 2)
  if (start < 0 || text[start - 1] === '[') return undefined
  const query = text.slice(start + 2, caret)
  if (query.length > LONGEST_QUERY || cannotBeLinked(query)) return undefined
  if (isEscapedAt(text, start) || maskCode(text)[start]) return undefined
  // A link that is closed already is replaced whole.
  const closed = /^[^[\]\r\n]*\]\]/.exec(text.slice(caret, caret + LONGEST_QUERY + 2))
  return { start, end: caret + (closed?.[0].length ?? 0), query }
}

/** Puts a link into a text; nothing where it would be none, as in code. */
export function insertWikiLink(
  text: string,
  { start, end }: TextRange,
  title: string,
): { body: string; caret: number } | undefined {
  if (!isLinkableTitle(title) || !Number.isInteger(start) || !Number.isInteger(end)) return undefined
  if (start < 0 || start > end || end > text.length) return undefined
  const target = title.trim()
  const apart = start === end && start > 0 && /[\p{L}\p{N}\]]/u.test(text[start - 1]!) ? ' ' : ''
  const at = start + apart.length
  const body = `${text.slice(0, start)}${apart}[[${target}]]${text.slice(end)}`
  const caret = at + target.length + 4
  const stands = parseWikiLinks(body).some((link) => link.start === at && link.end === caret && link.target === target)
  return stands ? { body, caret } : undefined
}
