export type PlanetKind =
  | 'dust'
  | 'rock'
  | 'comet'
  | 'moon'
  | 'planet'
  | 'gas'
  | 'star'
  | 'compact'
  | 'hole'
  | 'quasar'
  | 'galaxy'
  | 'universe'

/** One of the 25 celestial bodies that an account grows through. */
export interface PlanetLevel {
  level: number
  key: string
  nameRu: string
  kind: PlanetKind
  /** The body's two colours. */
  core: string
  edge: string
  /** Strength of the halo, 0 to 1. */
  glow: number
  ring: boolean
  particles: number
}

type PlanetRow = [
  key: string,
  nameRu: string,
  kind: PlanetKind,
  core: string,
  edge: string,
  glow: number,
  particles?: number,
  ring?: true,
]

// prettier-ignore
const ROWS: PlanetRow[] = [
  ['cosmic-dust', 'космическая пыль', 'dust', '#9c9084', '#4a433c', 0.04, 40],
  ['micrometeoroid', 'микрометеороид', 'dust', '#b5a89a', '#5a524a', 0.05, 28],
  ['meteoroid', 'метеороид', 'rock', '#8a705c', '#3a2e26', 0],
  ['asteroid', 'астероид', 'rock', '#6d5c4e', '#2b241e', 0],
  ['comet', 'комета', 'comet', '#f3f8fc', '#6ec0dc', 0.28, 36],
  ['moon', 'луна', 'moon', '#d0cbc2', '#7c7872', 0.03],
  ['dwarf-planet', 'карликовая планета', 'planet', '#e2c4a4', '#8f684e', 0.04],
  ['rocky-planet', 'каменная планета', 'planet', '#c47a4e', '#5e3a2a', 0.05],
  ['ocean-world', 'планета-океан', 'planet', '#0f6eae', '#8ed4f0', 0.1],
  ['super-earth', 'суперземля', 'planet', '#2f7d68', '#16332c', 0.08],
  ['ice-giant', 'ледяной гигант', 'gas', '#c6f4f6', '#3e8eae', 0.16, 0, true],
  ['gas-giant', 'газовый гигант', 'gas', '#f3d29a', '#c56b38', 0.14, 0, true],
  ['brown-dwarf', 'коричневый карлик', 'gas', '#8a4034', '#2a1414', 0.24],
  ['red-dwarf', 'красный карлик', 'star', '#ff5c36', '#a31810', 0.78],
  ['sun-like-star', 'солнцеподобная звезда', 'star', '#fff4cc', '#f0a820', 0.97],
  ['giant-star', 'звезда-гигант', 'star', '#ffb45c', '#e05514', 0.9],
  ['supergiant', 'сверхгигант', 'star', '#ff643c', '#9c160e', 0.88],
  ['neutron-star', 'нейтронная звезда', 'compact', '#e7f2ff', '#3d74f0', 0.8],
  ['magnetar', 'магнетар', 'compact', '#f7f8ff', '#6a48ff', 1],
  ['stellar-black-hole', 'звёздная чёрная дыра', 'hole', '#0c0b10', '#ff8a38', 0.4, 6, true],
  ['intermediate-black-hole', 'промежуточная чёрная дыра', 'hole', '#08070c', '#ffb56a', 0.46, 8, true],
  ['supermassive-black-hole', 'сверхмассивная чёрная дыра', 'hole', '#050508', '#ffd7a0', 0.55, 12, true],
  ['quasar', 'квазар', 'quasar', '#fffdf4', '#4e62ff', 1, 18],
  ['galaxy', 'галактика', 'galaxy', '#ffd7a6', '#7f93d8', 0.4, 36],
  ['observable-universe', 'наблюдаемая вселенная', 'universe', '#f3ddc0', '#1c1438', 0.28, 40],
]

export const PLANET_LEVELS: readonly PlanetLevel[] = ROWS.map(
  ([key, nameRu, kind, core, edge, glow, particles = 0, ring = false], index) => ({
    level: index + 1,
    key,
    nameRu,
    kind,
    core,
    edge,
    glow,
    ring,
    particles,
  }),
)

/** The row of the nearest level that there is; anything but a number counts as 1. */
export function planetLevel(level: number): PlanetLevel {
  const nearest = Number.isFinite(level) ? Math.floor(level + 0.5) : 1
  return PLANET_LEVELS[Math.min(25, Math.max(1, nearest)) - 1]!
}
