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

const BACKDROP_STAR_RGB = '236, 238, 245'
const BACKDROP_SILVER_RGB = '198, 204, 219'
const BACKDROP_GOLD_RGB = '214, 173, 96'

const DARK = {
  star: BACKDROP_STAR_RGB,
  silver: BACKDROP_SILVER_RGB,
  highlight: '233, 236, 244',
  gold: BACKDROP_GOLD_RGB,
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
