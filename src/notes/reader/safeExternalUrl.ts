/** An address that a note may open, in its normal form; nothing for any other. */
export function safeExternalUrl(text: string): string | undefined {
  if (!text || text.length > 4096 || /[\p{Cc} <>\\]|%(?:[01][\da-f]|7f)/iu.test(text) || !URL.canParse(text))
    return undefined
  const url = new URL(text)
  if (url.protocol === 'http:' || url.protocol === 'https:')
    return /^https?:\/\//i.test(text) && url.hostname && !url.username && !url.password ? url.href : undefined
  if (url.protocol !== 'mailto:' || text.includes('?') || text.includes('#')) return undefined
  return /^[^\s@/?#:,]+@[^\s@/?#:,]+\.[^\s@/?#:,]+$/.test(url.pathname) ? url.href : undefined
}
