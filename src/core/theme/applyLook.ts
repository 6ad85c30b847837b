import { GOLD_CSS_VARIABLES, isUntouchedGold, LOOK_VARIABLE_NAMES, lookCssVariables } from './lookVariables'
import { type Look, lookFont, type MotionMode, paletteDefaults, uiFontFamily } from './palettes'

/** Writes a look onto an element: the page's root, or a preview inside the page. */
export function applyLook(element: HTMLElement, look: Look, motion: MotionMode): void {
  const palette = look.palettes[look.selected] ?? paletteDefaults(look.selected)
  const variables = lookCssVariables(palette)
  const gold = isUntouchedGold(palette)
  for (const name of LOOK_VARIABLE_NAMES) {
    // The style sheets already hold gold's values: only what differs from them is written.
    if (gold && variables[name] === GOLD_CSS_VARIABLES[name]) element.style.removeProperty(name)
    else element.style.setProperty(name, variables[name])
  }
  element.style.setProperty('--display-font', lookFont(palette.font).stack)
  element.style.setProperty('--ui-font', uiFontFamily(palette.font))
  element.dataset.look = look.selected
  element.dataset.lookScheme = variables['color-scheme']
  element.dataset.motion = motion
}
