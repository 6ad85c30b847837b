const SIDES = ['top', 'bottom', 'left', 'right'] as const

/** What the system bars cover of the page, in pixels. */
export type Insets = Record<(typeof SIDES)[number], number>

let held: Insets = { top: 0, bottom: 0, left: 0, right: 0 }

export const getInsets = (): Insets => held

/** Publishes a report for the style sheets. While the bars change, the system may report none: that is skipped. */
export function applyScreenInsets(report: Partial<Record<keyof Insets, unknown>>): void {
  const side = (name: keyof Insets) => Number(report[name]) || 0
  const insets = { top: side('top'), bottom: side('bottom'), left: side('left'), right: side('right') }
  if (!insets.top && !insets.bottom && (held.top || held.bottom)) return
  held = insets
  for (const name of SIDES) document.documentElement.style.setProperty(`--sys-${name}`, `${insets[name]}px`)
}

/** Follows the system bars. Only style sheets know them, so an unseen element measures them. */
export function initScreenInsets(): void {
  const probe = document.createElement('div')
  probe.style.cssText = 'position: fixed; visibility: hidden; pointer-events: none'
  for (const name of SIDES) probe.style.setProperty(`padding-${name}`, `env(safe-area-inset-${name}, 0px)`)
  document.body.append(probe)
  const measure = () => {
    const { paddingTop, paddingBottom, paddingLeft, paddingRight } = getComputedStyle(probe)
    applyScreenInsets({
      top: parseFloat(paddingTop),
      bottom: parseFloat(paddingBottom),
      left: parseFloat(paddingLeft),
      right: parseFloat(paddingRight),
    })
  }
  measure()
  window.addEventListener('resize', measure)
}
