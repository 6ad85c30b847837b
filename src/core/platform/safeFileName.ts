import { withoutEnd } from '@/core/withoutEnd'

const MAX_LENGTH = 180
const MAX_EXTENSION_LENGTH = 16
/** Control characters, what Windows refuses, and marks that reverse the writing direction to disguise a name. */
const FORBIDDEN = /[\p{Cc}<>:"/\\|?*\u200e\u200f\u202a-\u202e\u2066-\u2069\ufeff]/gu
const RESERVED = /^(?:con|prn|aux|nul|(?:com|lpt)[\d¹²³]|conin\$|conout\$)$/i

/** A name cut before its extension, dot included; a very long extension is part of the name. */
export function splitFileName(name: string): [stem: string, extension: string] {
  const dot = name.lastIndexOf('.')
  return dot > 0 && name.length - dot <= MAX_EXTENSION_LENGTH ? [name.slice(0, dot), name.slice(dot)] : [name, '']
}

const withoutTrailingDots = (name: string) => withoutEnd(name, '. ')

/** A name that fits everywhere, with its extension. */
export function cutFileName(name: string): string {
  if (name.length <= MAX_LENGTH) return name
  const [stem, extension] = splitFileName(name)
  return withoutTrailingDots(stem.slice(0, MAX_LENGTH - extension.length)) + extension
}

/** The last part of a path from outside as a name that every file system takes. */
export function sanitizeFileName(value: unknown): string {
  const path = typeof value === 'string' ? value : ''
  const last = path.slice(Math.max(path.lastIndexOf('/'), path.lastIndexOf('\\')) + 1)
  let name = withoutTrailingDots(cutFileName(last).replace(FORBIDDEN, '_').trim())
  if (/^_*$/.test(name)) name = 'file'
  if (RESERVED.test(name.split('.', 1)[0]!.trimEnd())) name = `_${name}`
  return cutFileName(name)
}

/** A name for a download that may have none. */
export function safeDownloadName(name: string | undefined, now: number): string {
  return sanitizeFileName(name?.trim() ? name : `tremzor-${now}.bin`)
}
