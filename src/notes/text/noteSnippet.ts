const SNIPPET_LENGTH = 148
/** What stands before the first word that was looked for. */
const LEAD = 36

const tidy = (text: string): string => text.replace(/[\s\p{Cc}]+/gu, ' ').trim()

/** A piece of the text around the first of the terms, or its beginning. */
export function noteSnippet(body: string, terms: readonly string[]): string {
  const text = tidy(body.normalize('NFC'))
  const lower = text.toLowerCase()
  const hits = terms.map((term) => lower.indexOf(term)).filter((at) => at >= 0)
  const hit = hits.length > 0 ? Math.min(...hits) : 0
  // Counted in whole characters, of which only those near the hit are needed.
  const before = Array.from(text.slice(0, hit)).slice(-LEAD)
  const from = hit - before.join('').length
  const piece = Array.from(text.slice(from, from + 2 * SNIPPET_LENGTH))
    .slice(0, SNIPPET_LENGTH)
    .join('')
  return (from > 0 ? '…' : '') + piece.trim() + (from + piece.length < text.length ? '…' : '')
}
