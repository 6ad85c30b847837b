import { createPlanetRandom } from '@/look/canvas/random'
import type { PlanetKind, PlanetLevel } from '@/look/planets/planetLevels'

type Attributes = Record<string, string | number>

/** What a drawing is made with. Its parts draw from `random` in the order in which they stand. */
interface Kit {
  planet: PlanetLevel
  random: () => number
  /** Shaded, or in one colour in the flat variant. */
  body: string
  /** The halo; empty where there is none. */
  glow: string
  tail: Attributes
  flat: boolean
}

/** Stands in the kept markup where each picture has its own prefix. */
const PREFIX = '\u0001'
const C = 50

const tag = (name: string, attributes: Attributes, inner = '') =>
  `<${name}${Object.entries(attributes)
    .map(([key, value]) => ` ${key}="${typeof value === 'number' ? Number(value.toFixed(3)) : value}"`)
    .join('')}>${inner}</${name}>`

const circle = (cx: number, cy: number, r: number, paint: Attributes) => tag('circle', { cx, cy, r, ...paint })
const ellipse = (cx: number, cy: number, rx: number, ry: number, paint: Attributes) =>
  tag('ellipse', { cx, cy, rx, ry, ...paint })
const triangle = (points: string, paint: Attributes) => tag('path', { d: `M${points}Z`, ...paint })
const spin = (inner: string, slow = false) => tag('g', { class: `planet-spin${slow ? ' slow' : ''}` }, inner)
const turned = (degrees: number) => ({ transform: `rotate(${degrees} ${C} ${C})` })

function cloud({ planet, random }: Kit, count: number, spread: number, size: number, x = C, y = C): string {
  let dots = ''
  for (let i = 0; i < Math.floor(count); i++) {
    const angle = 2 * Math.PI * random()
    const distance = spread * Math.sqrt(random())
    const radius = 0.4 + size * random()
    dots += circle(x + Math.cos(angle) * distance, y + Math.sin(angle) * distance, radius, {
      fill: i % 3 ? planet.core : planet.edge,
      opacity: 0.4 + 0.6 * random(),
    })
  }
  return dots
}

/** The outline of an irregular rock, as a path. */
function rockOutlinePath(random: () => number, cx: number, cy: number, radius: number, vertices = 11): string {
  const corners = Array.from({ length: vertices }, (_, k) => {
    const angle = (2 * Math.PI * k) / vertices
    const reach = radius * (0.72 + 0.32 * random())
    return `${(cx + Math.cos(angle) * reach).toFixed(2)},${(cy + Math.sin(angle) * reach).toFixed(2)}`
  })
  return `M${corners.join('L')}Z`
}

const BANDS = [-12, -4, 5, 13]

const DRAWINGS: Record<PlanetKind, (kit: Kit) => string> = {
  dust(kit) {
    const { level, particles } = kit.planet
    return level === 1 ? cloud(kit, particles, 30, 1.2) : cloud(kit, particles, 22, 2)
  },

  rock({ planet: { level, edge }, random, body }) {
    const outline = rockOutlinePath(random, C, C, level === 3 ? 20 : 28)
    const rock = tag('path', { d: outline, fill: body, stroke: edge, 'stroke-width': 0.8 })
    return level === 4 ? rock + circle(44, 46, 3.5, { fill: edge, opacity: 0.55 }) : rock
  },

  comet: (kit) =>
    triangle('58,44L12,20L16,34', kit.tail) +
    cloud(kit, kit.planet.particles / 2, 12, 0.9, 34, 32) +
    kit.glow +
    circle(60, 46, 8, { fill: kit.body }),

  moon({ planet: { edge }, body }) {
    const crater = (x: number, y: number, r: number) => circle(x, y, r, { fill: edge, opacity: 0.45 })
    return (
      circle(C, C, 28, { fill: body }) +
      crater(40, 42, 5) +
      crater(58, 56, 3.5) +
      crater(55, 38, 2.5) +
      crater(44, 60, 3)
    )
  },

  planet({ planet: { level }, body, glow, flat }) {
    const radius = level === 7 ? 22 : level === 10 ? 32 : 28
    const highlight = level === 9 && !flat ? ellipse(44, 40, 9, 4, { fill: '#fff', opacity: 0.18 }) : ''
    return glow + circle(C, C, radius, { fill: body }) + highlight
  },

  gas({ planet: { ring, edge }, body, glow }) {
    const line = { fill: 'none', stroke: edge, 'stroke-width': 2.4, ...turned(-16) }
    const bands = BANDS.map((offset) =>
      ellipse(C, C + offset, 28 - 0.6 * Math.abs(offset), 2.2, { fill: edge, opacity: 0.22 }),
    )
    const ball = circle(C, C, 30, { fill: body }) + bands.join('')
    if (!ring) return glow + ball
    const back = ellipse(C, C, 44, 11, { ...line, opacity: 0.7, class: 'planet-ring' })
    return glow + back + ball + tag('path', { d: 'M6,50A44,11 0 0 0 94,50', ...line, opacity: 0.85 })
  },

  star: ({ planet, body, glow }) => glow + circle(C, C, 16 + 5 * (planet.level - 14), { fill: body }),

  compact({ planet: { level, edge }, body, glow }) {
    const beam = { fill: edge, opacity: 0.55 }
    const beams = level === 19 ? spin(triangle('50,50L44,4L56,4', beam) + triangle('50,50L44,96L56,96', beam)) : ''
    return glow + beams + circle(C, C, 7, { fill: body })
  },

  hole({ planet: { level, edge }, glow }) {
    const size = level - 20
    const disk = { fill: 'none', stroke: edge, 'stroke-width': 2 + size, opacity: 0.85, class: 'planet-ring' }
    return (
      glow +
      ellipse(C, C, 26 + 7 * size, 7 + 2 * size, { ...disk, ...turned(-12) }) +
      circle(C, C, 11 + 4 * size, { fill: '#000', stroke: edge, 'stroke-width': 0.8 })
    )
  },

  quasar({ planet: { edge }, body, glow }) {
    const jet = { fill: edge, opacity: 0.7 }
    return (
      glow +
      triangle('50,50L47,2L53,2', jet) +
      triangle('50,50L47,98L53,98', jet) +
      ellipse(C, C, 18, 5, { fill: edge, opacity: 0.5, ...turned(-10) }) +
      circle(C, C, 7, { fill: body })
    )
  },

  galaxy({ planet: { core, edge }, glow }) {
    let arms = ''
    for (let dot = 0; dot < 44; dot++) {
      const along = (dot % 22) / 22
      const angle = (dot < 22 ? 0 : Math.PI) + 4.2 * along
      const distance = 4 + 36 * along
      arms += circle(C + Math.cos(angle) * distance, C + Math.sin(angle) * distance * 0.62, 1.6 - along, {
        fill: along < 0.3 ? core : edge,
        opacity: 1 - 0.6 * along,
      })
    }
    return spin(glow + arms + circle(C, C, 5, { fill: core }), true)
  },

  universe: (kit) =>
    circle(C, C, 46, { fill: kit.planet.edge }) +
    cloud(kit, kit.planet.particles, 40, 1.1) +
    circle(C, C, 46, { fill: 'none', stroke: kit.planet.core, 'stroke-opacity': 0.35 }),
}

function gradients({ core, edge, glow }: PlanetLevel): string {
  const stop = (offset: number, colour: string, opacity = 1) =>
    tag('stop', { offset, 'stop-color': colour, 'stop-opacity': opacity })
  const shade = { id: `${PREFIX}shade`, cx: '35%', cy: '32%', r: '70%' }
  const tail = { id: `${PREFIX}tail`, x1: 1, y1: 1, x2: 0, y2: 0 }
  return tag(
    'defs',
    {},
    tag('radialGradient', shade, stop(0, core) + stop(1, edge)) +
      tag('radialGradient', { id: `${PREFIX}glow` }, stop(0, core, glow * 0.8) + stop(1, core, 0)) +
      tag('linearGradient', tail, stop(0, edge, 0.8) + stop(1, edge, 0)),
  )
}

function draw(planet: PlanetLevel, flat: boolean): string {
  const { level, kind, core, edge, glow } = planet
  const halo = () => circle(C, C, 30 + 18 * glow, { fill: `url(#${PREFIX}glow)` })
  const drawing = DRAWINGS[kind]({
    planet,
    flat,
    random: createPlanetRandom(level * 7919),
    body: flat ? core : `url(#${PREFIX}shade)`,
    glow: !flat && glow > 0.05 ? halo() : '',
    tail: flat ? { fill: edge, opacity: 0.65 } : { fill: `url(#${PREFIX}tail)` },
  })
  return flat ? drawing : gradients(planet) + drawing
}

const drawn = new Map<string, string>()

/**
 * The drawing of a level in a box of 100 × 100, drawn once and then kept. The prefix sets one picture's gradients
 * apart from those of the others on the page.
 */
export function planetArt(planet: PlanetLevel, prefix: string, flat: boolean): string {
  const key = `${planet.level}${flat ? ' flat' : ''}`
  let markup = drawn.get(key)
  if (markup === undefined) drawn.set(key, (markup = draw(planet, flat)))
  return markup.replaceAll(PREFIX, prefix)
}
