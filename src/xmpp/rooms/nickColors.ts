/** The colours that people choose from for a nick. */
export const nickColorPalette = [
  '#f4d99c',
  '#d6ad60',
  '#a9d3ff',
  '#72baff',
  '#3fce75',
  '#ff9d94',
  '#d3a6ff',
  '#7fe3d8',
  '#ffb87f',
  '#f0eee7',
] as const

/** The colour of a nick that nobody chose one for; the same on every device. */
export function nickHue(nick: string): string {
  let hash = 0
  const lower = nick.toLowerCase()
  for (let i = 0; i < lower.length; i++) hash = (Math.imul(hash, 31) + lower.charCodeAt(i)) >>> 0
  return `hsl(${hash % 360} 62% 70%)`
}
