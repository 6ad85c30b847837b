import { afterEach, describe, expect, it, vi } from 'vitest'
import { useSettings } from '@/core/settings/settingsStore'
import { type PaletteId, paletteDefaults } from '@/core/theme/palettes'
import { fibonacciPoint } from '@/look/canvas/particles'
import { hashRandom } from '@/look/canvas/random'
import { buildThemeSnapshot, onThemeSnapshot, parseCssColor, themeSnapshot } from '@/look/canvas/themeSnapshot'

it('gives an index the same number on every device', () => {
  const numbers = [hashRandom(0), hashRandom(0, 1), hashRandom(2, 3)].map((number) => number.toFixed(8))
  expect(numbers).toEqual(['0.50812446', '0.66385117', '0.09992259'])
})

it('spreads points from pole to pole', () => {
  expect([fibonacciPoint(0, 1), fibonacciPoint(0, 9)]).toEqual([
    [0, 1, 0],
    [0, 1, 0],
  ])
  expect(fibonacciPoint(8, 9)[1]).toBe(-1)
})

it.each([
  ['#abc', [170, 187, 204]],
  [' #AABBCCDD ', [170, 187, 204]],
  ['rgb(12, 14, 19)', [12, 14, 19]],
  ['rgb(1.5, 2, 3)', [2, 2, 3]],
  ['rgb(1, 2)', [0, 0, 0]],
  ['transparent', [0, 0, 0]],
])('reads the colour %s', (text, rgb) => expect(parseCssColor(text)).toEqual(rgb))

describe('theme snapshot', () => {
  const { look, motion, msgVolume } = useSettings.getState()
  afterEach(() => useSettings.setState({ look, motion, msgVolume }))

  it('changes with look and motion alone', () => {
    const before = themeSnapshot()
    const heard = vi.fn()
    const stop = onThemeSnapshot(heard)
    useSettings.setState({ msgVolume: 10 })
    expect(themeSnapshot()).toBe(before)
    expect(heard).not.toHaveBeenCalled()
    useSettings.setState({ motion: 'light' })
    expect(heard).toHaveBeenCalledExactlyOnceWith(themeSnapshot())
    expect(themeSnapshot()).toMatchObject({ motionScale: 0.5, palette: { glow: 0.35, gold: { rgb: [214, 173, 96] } } })
    stop()
  })

  it('takes the own colours of a palette that the settings lack', () => {
    const palettes = { gold: paletteDefaults('gold') } as Record<PaletteId, ReturnType<typeof paletteDefaults>>
    expect(buildThemeSnapshot({ selected: 'neptune', palettes }, 'off')).toMatchObject({
      preset: 'neptune',
      motionScale: 0,
      palette: { gold: { rgb: [131, 160, 255] } },
    })
  })
})
