import { nameFit } from '@/core/nameFinder'

type Move = 'next' | 'previous' | 'first' | 'last'

const CONTROLS = 'button, input, select, textarea, a[href], [tabindex]:not([tabindex="-1"])'
const BUTTON_INPUTS = ['button', 'checkbox', 'radio', 'submit', 'reset', 'image']

export const isEnabled = (element: Element): boolean => !element.matches(':disabled')

/** What a menu's header lets one focus. */
export const headerControls = (header: Element | null): HTMLElement[] =>
  header ? [...header.querySelectorAll<HTMLElement>(CONTROLS)].filter(isEnabled) : []

/** Whether arrows, Home and End mean something to the control itself. */
function ownsArrows(element: Element | null): boolean {
  if (element instanceof HTMLInputElement) return !BUTTON_INPUTS.includes(element.type)
  return Boolean(element?.matches('textarea, select, [role="slider"]'))
}

/** What a key pressed inside a menu does there; none leaves it to the focused control. */
export function menuKeyAction(
  { key, shiftKey }: { key: string; shiftKey: boolean },
  focused: Element | null,
  controls: readonly Element[],
): Move | 'close' | undefined {
  if (key === 'Tab') return controls.length ? (shiftKey ? 'previous' : 'next') : 'close'
  const isInHeader = focused !== null && controls.includes(focused)
  if (isInHeader && ownsArrows(focused)) return undefined
  // There they stand side by side.
  if (isInHeader && ['ArrowRight', 'ArrowLeft'].includes(key)) return key === 'ArrowRight' ? 'next' : 'previous'
  return ({ ArrowDown: 'next', ArrowUp: 'previous', Home: 'first', End: 'last' } as const)[key]
}

/** Where a movement leads: over the disabled ones, and around the ends. */
export function moveTarget<T extends Element>(all: readonly T[], from: Element | null, move: Move): T | undefined {
  const at = all.findIndex((element) => element === from)
  const after = all.slice(at + 1)
  const before = at < 0 ? [] : all.slice(0, at)
  switch (move) {
    case 'first':
      return all.find(isEnabled)
    case 'last':
      return all.findLast(isEnabled)
    case 'next':
      return [...after, ...before].find(isEnabled)
    case 'previous':
      return [...after, ...before].findLast(isEnabled)
  }
}

/** The entry that is called so, or else begins so, in whichever letters: "клара" is found as Clara. */
export function bestNamed(buttons: readonly HTMLElement[], letters: string): HTMLElement | undefined {
  const fits = buttons.map((button) => (isEnabled(button) ? nameFit(button.textContent, letters) : 0))
  const best = Math.max(...fits)
  return best > 0 ? buttons[fits.indexOf(best as 1)] : undefined
}
