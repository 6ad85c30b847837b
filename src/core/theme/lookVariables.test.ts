import { describe, expect, it } from 'vitest'
import { contrastRatio, parseHex, type Rgb } from './colour'
import { lookCssVariables, type LookVariable } from './lookVariables'
import { LOOK_PALETTES, type Palette, paletteDefaults } from './palettes'

const palette = (change: Partial<Palette>): Palette => ({ ...paletteDefaults('metal'), ...change })

function rgb(value: string): Rgb {
  if (value.startsWith('#')) return parseHex(value)
  const [red, green, blue] = value.match(/\d+/g)!.map(Number) as [number, number, number]
  return [red, green, blue]
}

const TEXTS: LookVariable[] = ['--paper', '--paper-dim', '--paper-mute', '--gold', '--gold-light', '--ok', '--warn']

describe('lookCssVariables', () => {
  it.each<[string, Palette]>([
    ...LOOK_PALETTES.map(({ id }) => [id, paletteDefaults(id)] as [string, Palette]),
    ['white page', palette({ background: '#ffffff' })],
    ['grey page', palette({ background: '#777777', primary: '#888888', secondary: '#666666' })],
    ['accent like the page', palette({ primary: '#090d14', secondary: '#0a0e15' })],
  ])('keeps every text readable: %s', (_name, colours) => {
    const variables = lookCssVariables(colours)
    for (const text of [...TEXTS, '--drop'] as const)
      for (const ground of ['--black', '--ink'] as const)
        expect(contrastRatio(rgb(variables[text]), rgb(variables[ground])), `${text} on ${ground}`).toBeGreaterThan(
          4.49,
        )
  })

  it('derives a light look from a white page', () => {
    expect(lookCssVariables(palette({ background: '#f0f0f0' }))).toMatchObject({
      'color-scheme': 'light',
      '--paper-rgb': '12, 14, 19',
      '--ink': 'rgb(250, 250, 250)', // 65 % of the way to white
      '--ink-2': 'rgb(239, 239, 240)',
    })
  })

  it('draws the accent plain without a gradient', () => {
    const off = lookCssVariables(palette({ gradient: false }))
    expect(off['--look-gradient']).toBe(off['--gold'])
    expect(lookCssVariables(palette({ angle: 20 }))['--look-gradient']).toBe(
      'linear-gradient(20deg, rgb(129, 156, 189), rgb(189, 205, 226))',
    )
  })
})
