/** Red, green and blue as texts, for `rgba(…)`. */
export interface SkyInks {
  star: string
  silver: string
  highlight: string
  gold: string
  /** The sky itself. */
  deep: string
  /** What the picture takes from the look. */
  tint: string
}

const DARK = {
  star: '236, 238, 245',
  silver: '198, 204, 219',
  highlight: '233, 236, 244',
  gold: '214, 173, 96',
  deep: '6, 6, 11',
}
/** On a light page the stars are ink on paper. */
const LIGHT = {
  star: '74, 86, 116',
  silver: '104, 116, 146',
  highlight: '52, 62, 92',
  gold: '158, 112, 34',
  deep: '244, 245, 248',
}

export function skyInks(scheme: 'light' | 'dark', tint?: string): SkyInks {
  const inks = scheme === 'light' ? LIGHT : DARK
  return { ...inks, tint: tint ?? inks.gold }
}
