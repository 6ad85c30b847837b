type Lines = [string, string]

const halves = (parts: readonly string[], first: number): Lines => [
  parts.slice(0, first).join(' '),
  parts.slice(first).join(' '),
]

const words = (text: string) => text.split(/\s+/).filter(Boolean)

/** A fingerprint as two lines of four groups. Another text, such as a note that the key is missing, stays whole. */
export function formatFingerprintLines(text: string): Lines {
  const groups = words(text)
  if (groups.length >= 8) return halves(groups.slice(0, 8), 4)
  const digits = groups.join('')
  if (digits.length < 32) return [text, '']
  return halves(
    digits
      .slice(0, 64)
      .toUpperCase()
      .match(/.{1,8}/g)!,
    4,
  )
}

/** The same for the narrower lines of the settings, where a note of four to seven words is broken in two. */
export function splitFingerprint(text: string): Lines {
  const groups = words(text)
  return groups.length >= 4 && groups.length < 8
    ? halves(groups, Math.ceil(groups.length / 2))
    : formatFingerprintLines(text)
}
