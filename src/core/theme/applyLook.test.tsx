import { expect, it } from 'vitest'
import { applyLook } from './applyLook'
import { defaultLook, type Look, paletteDefaults } from './palettes'

function styled(change: (look: Look) => void, element = document.createElement('div')) {
  const look = defaultLook()
  change(look)
  applyLook(element, look, 'light')
  const inline = Array.from(element.style).filter((name) => !name.endsWith('-font'))
  return { element, inline }
}

it('writes only what differs from the style sheets for the gold look', () => {
  expect(styled(() => {}).inline).toEqual([])
  expect(styled((look) => (look.palettes.gold.glow = 10)).inline).toEqual(['--look-glow'])
  const edited = styled((look) => {
    look.selected = 'metal'
    look.palettes.metal = paletteDefaults('gold')
  })
  expect(edited.inline).toEqual([])
  expect(edited.element.dataset).toMatchObject({ look: 'metal', lookScheme: 'dark', motion: 'light' })
})

it('leaves nothing of the look before it', () => {
  const { element } = styled((look) => (look.selected = 'mars'))
  expect(element.style.getPropertyValue('--black')).toBe('rgb(24, 15, 12)')
  expect(styled(() => {}, element).inline).toEqual([])
})

it.each([
  ['mikro', '"Morivelle Mikro", Arial, sans-serif', 'Arial, Helvetica, sans-serif'],
  ['smes', '"Morivelle Smes", Arial, sans-serif', '"Morivelle Smes", Arial, sans-serif'],
] as const)('uses %s for running text only when it suits', (font, display, ui) => {
  const { element } = styled((look) => (look.palettes.gold.font = font))
  expect(element.style.getPropertyValue('--display-font')).toBe(display)
  expect(element.style.getPropertyValue('--ui-font')).toBe(ui)
})
