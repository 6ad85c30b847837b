import { renderToStaticMarkup } from 'react-dom/server'
import { describe, expect, it } from 'vitest'
import { Icon, type IconName } from './Icon'

const markup = (name: string, size?: number) => renderToStaticMarkup(<Icon name={name as IconName} size={size} />)

describe('Icon', () => {
  it.each([
    ['settings', 'ic ic-orbit', '1.7', 'square'],
    ['settings-gear', 'ic', '1.6', 'round'],
    ['fan', 'ic', '1.7', 'square'],
    ['no-such-icon', 'ic', '1.6', 'round'],
    ['constructor', 'ic', '1.6', 'round'],
  ])('draws %s with the stroke of its set', (name, classes, width, cap) => {
    const svg = markup(name)
    expect(svg).toContain(`class="${classes}"`)
    expect(svg).toContain(`stroke-width="${width}" stroke-linecap="${cap}"`)
    expect(svg).toContain('width="20" height="20"')
  })

  it('keeps the place of an unknown icon', () => {
    expect(markup('no-such-icon', 32)).toMatch(/^<svg [^>]*width="32" height="32"[^>]*><\/svg>$/)
  })
})
