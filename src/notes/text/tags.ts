import { maskCode, mayHoldCode } from '@/notes/text/codeMask'

/** A tag without its "#". */
const TAG_WORD = String.raw`[\p{L}\p{N}_][\p{L}\p{M}\p{N}_-]*`
export const TAG_PATTERN = new RegExp(`^${TAG_WORD}$`, 'u')
const TAGS_IN_TEXT = new RegExp(String.raw`(?<!\S)#(${TAG_WORD})`, 'gu')

export const byUnits = (a: string, b: string): number => (a < b ? -1 : a > b ? 1 : 0)

/** The distinct tags of a text, but for those in code. */
export function noteTags(text: string): string[] {
  if (!text.includes('#')) return []
  const mask = mayHoldCode(text) ? maskCode(text) : undefined
  const tags = new Set<string>()
  for (const { index, 1: word } of text.matchAll(TAGS_IN_TEXT))
    if (!mask?.[index]) tags.add(word!.normalize('NFC').toLowerCase())
  return [...tags].toSorted(byUnits)
}
