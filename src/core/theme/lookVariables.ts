import {
  BLACK,
  channels,
  contrastRatio,
  css,
  DARK_TEXT,
  LIGHT_TEXT,
  mix,
  parseHex,
  raiseContrast,
  READABLE,
  relativeLuminance,
  type Rgb,
  WHITE,
} from './colour'
import { type Palette, paletteDefaults } from './palettes'

const ACCENT_LABEL: Rgb = [250, 249, 246]
const OK: Rgb = [53, 208, 127]
const WARN: Rgb = [232, 145, 58]
const DROP: Rgb = [224, 87, 74]

/** The untouched gold look. The style sheets hold the same values at the root (`look/theme/tokens.css`). */
export const GOLD_CSS_VARIABLES = {
  'color-scheme': 'dark',
  '--black': '#080909',
  '--black-rgb': '8, 9, 9',
  '--ink': '#0e0f0f',
  '--ink-2': '#131414',
  '--paper': '#f0eee7',
  '--paper-rgb': '240, 238, 231',
  '--paper-dim': '#c8c6bf',
  '--paper-mute': '#8d8c86',
  '--gold': '#d6ad60',
  '--accent-rgb': '214, 173, 96',
  '--gold-light': '#f4d99c',
  '--gold-light-rgb': '244, 217, 156',
  '--gold-ink': '#1a1408',
  '--silver': '#c6c4bf',
  '--look-gradient': 'linear-gradient(135deg, #f4d99c, #d6ad60)',
  '--look-glow': '0.35',
  '--ok': '#35d07f',
  '--ok-rgb': '53, 208, 127',
  '--warn': '#e8913a',
  '--warn-rgb': '232, 145, 58',
  '--drop': '#e0574a',
  '--drop-rgb': '224, 87, 74',
} as const

export type LookVariable = keyof typeof GOLD_CSS_VARIABLES
type LookVariables = Record<LookVariable, string>

export const LOOK_VARIABLE_NAMES = Object.keys(GOLD_CSS_VARIABLES) as LookVariable[]

/** Whether a palette has gold's colours, whatever its own id is. */
export function isUntouchedGold({ primary, secondary, background }: Palette): boolean {
  const gold = paletteDefaults('gold')
  return primary === gold.primary && secondary === gold.secondary && background === gold.background
}

const gradientOf = ({ gradient, angle }: Palette, light: string, plain: string): string =>
  gradient ? `linear-gradient(${angle}deg, ${light}, ${plain})` : plain

const glowOf = ({ glow }: Palette): string => String(glow / 100)

function goldPaletteVariables(palette: Palette): LookVariables {
  const { '--gold-light': light, '--gold': gold } = GOLD_CSS_VARIABLES
  return { ...GOLD_CSS_VARIABLES, '--look-gradient': gradientOf(palette, light, gold), '--look-glow': glowOf(palette) }
}

/** Every colour of the program from three, readable whatever the user picked. */
function derivePaletteVariables(palette: Palette): LookVariables {
  const ground = parseHex(palette.background)
  const light = contrastRatio(DARK_TEXT, ground) >= contrastRatio(LIGHT_TEXT, ground)
  const text = light ? DARK_TEXT : LIGHT_TEXT
  const paper = contrastRatio(text, ground) >= READABLE ? text : light ? BLACK : WHITE
  const ink = light ? mix(ground, WHITE, 0.65) : mix(ground, BLACK, 0.15)

  const readable = (colour: Rgb) => raiseContrast(colour, [ground, ink], paper)
  const gold = readable(parseHex(palette.primary))
  const goldLight = readable(parseHex(palette.secondary))
  const mute = readable(mix(paper, ground, 0.4))
  const [ok, warn, drop] = [readable(OK), readable(WARN), readable(DROP)]

  return {
    'color-scheme': light ? 'light' : 'dark',
    '--black': css(ground),
    '--black-rgb': channels(ground),
    '--ink': css(ink),
    '--ink-2': css(mix(ink, paper, 0.045)),
    '--paper': css(paper),
    '--paper-rgb': channels(paper),
    '--paper-dim': css(readable(mix(paper, ground, 0.22))),
    '--paper-mute': css(mute),
    '--gold': css(gold),
    '--accent-rgb': channels(gold),
    '--gold-light': css(goldLight),
    '--gold-light-rgb': channels(goldLight),
    '--gold-ink': css(relativeLuminance(gold) > 0.3 ? DARK_TEXT : ACCENT_LABEL),
    '--silver': css(mute),
    '--look-gradient': gradientOf(palette, css(goldLight), css(gold)),
    '--look-glow': glowOf(palette),
    '--ok': css(ok),
    '--ok-rgb': channels(ok),
    '--warn': css(warn),
    '--warn-rgb': channels(warn),
    '--drop': css(drop),
    '--drop-rgb': channels(drop),
  }
}

/** The style variables of a palette, by name. */
export const lookCssVariables = (palette: Palette): LookVariables =>
  isUntouchedGold(palette) ? goldPaletteVariables(palette) : derivePaletteVariables(palette)
