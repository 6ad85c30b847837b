import { expect, it } from 'vitest'
import { GOLD_CSS_VARIABLES } from '@/core/theme/lookVariables'
import tokens from './tokens.css?raw'

it('starts with the gold look that the palettes know', () => {
  const found = Object.keys(GOLD_CSS_VARIABLES).map((name) => [name, new RegExp(`\\s${name}: (.*);`).exec(tokens)?.[1]])
  expect(Object.fromEntries(found)).toEqual(GOLD_CSS_VARIABLES)
})

/** Files with colours of their own, and why the palette must not change them. */
const OWN_COLOURS = [
  '/src/look/theme/tokens.css', // where the variables come from
  '/src/look/avatars/avatars.css', // one letter's tone
  '/src/look/planets/planets.css', // a letter over a planet, which has its own colours
  '/src/look/stage/OrbitRing.tsx', // an update shines in colours of its own
  '/src/look/stage/stage.css', // so does the search for a connection
  '/src/crypto/transfer/transfer.css', // readers want a code black on white
  '/src/shell/errors/crash.css', // must be readable when the look itself fails
]

it('takes every other colour from a variable', () => {
  const sources = import.meta.glob<string>(['/src/**/*.css', '/src/**/*.tsx', '!/src/**/*.test.tsx'], {
    query: '?raw',
    import: 'default',
    eager: true,
  })
  const colour =
    /(?<![\w&/])#(?:[\da-f]{3,4}|[\da-f]{6}|[\da-f]{8})\b|\b(?:rgb|hsl)a?\(\s*[\d.]+|:\s*(?:black|white)\b/gi
  const stray = Object.entries(sources)
    .filter(([file]) => !OWN_COLOURS.includes(file))
    .flatMap(([file, text]) => (text.match(colour) ?? []).map((found) => `${file}: ${found}`))
  expect(stray).toEqual([])
})
