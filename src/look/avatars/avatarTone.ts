const TONES = 6

/** One of six tones, always the same for an address. */
export function avatarToneIndex(text: string): number {
  let hash = 0
  for (const character of text) hash = (Math.imul(hash, 31) + character.charCodeAt(0)) >>> 0
  return hash % TONES
}
