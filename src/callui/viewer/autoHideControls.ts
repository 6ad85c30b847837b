/**
 * Puts a class on the stage while it is hovered, touched, used by keyboard or holds focus inside.
 * Hover lasts until the pointer leaves, whereas touch and key use expire by a shared timer. The
 * returned function removes listeners, timer, class and any tabindex added here.
 */
const ACTIVE = 'media-controls-active'
const CONTROL = 'button, input, select, a[href], [role="dialog"]'

/** Shows the controls of a stage while somebody uses it, and hides them after a while. The answer ends that. */
export function autoHideMediaControls(element: HTMLElement, delay = 2200): () => void {
  const view = element.ownerDocument.defaultView ?? window
  const shown = { hovered: false, touch: false, key: false }
  let timer: ReturnType<typeof setTimeout> | undefined
  const update = () => {
    const focused = element.ownerDocument.activeElement
    // Focus on the stage itself does not hold the controls, but focus on something within it does.
    const inside = focused !== null && element.contains(focused) && (focused !== element || shown.key)
    element.classList.toggle(ACTIVE, shown.hovered || shown.touch || shown.key || inside)
  }
  const set = (change: Partial<typeof shown>) => {
    Object.assign(shown, change)
    update()
  }
  const restart = () => {
    // The delay counts from the last use: keys at 0 and 1500 ms expire at 3700 with the default.
    clearTimeout(timer)
    timer = setTimeout(() => set({ touch: false, key: false }), delay)
  }
  const stops = new AbortController()
  const on = <K extends keyof HTMLElementEventMap>(type: K, listener: (event: HTMLElementEventMap[K]) => void) =>
    element.addEventListener(type, listener, { signal: stops.signal })

  const hover = ({ pointerType }: PointerEvent) => {
    if (pointerType !== 'touch' && !shown.hovered) set({ hovered: true })
  }
  on('pointerenter', hover)
  on('pointermove', hover)
  on('pointerleave', ({ pointerType }) => {
    // Lifting a finger also counts as leaving, so touch is left to the timer.
    if (pointerType === 'touch') return
    clearTimeout(timer)
    set({ hovered: false, touch: false, key: false })
  })
  on('pointerdown', ({ pointerType, target }) => {
    if (pointerType !== 'touch') return
    const control = (target as Element).closest(CONTROL)
    // A tap on a control keeps the controls shown; elsewhere it toggles them. The contains check
    // ignores a match outside the stage, such as a dialog around it.
    set({ touch: control && element.contains(control) ? true : !shown.touch })
    restart()
  })
  on('keydown', () => {
    set({ key: true })
    restart()
  })
  on('focusin', update)
  // During focusout the next element does not have the focus yet, so the check waits.
  on('focusout', () => setTimeout(update))

  const ownStop = !element.hasAttribute('tabindex')
  if (ownStop) element.tabIndex = 0
  if (view.matchMedia('(hover: none), (pointer: coarse)').matches) {
    set({ touch: true })
    restart()
  }
  return () => {
    stops.abort()
    clearTimeout(timer)
    element.classList.remove(ACTIVE)
    if (ownStop) element.removeAttribute('tabindex')
  }
}
