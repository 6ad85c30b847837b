import { expect, type Page } from '@playwright/test'

/** Runs in the page: a keyboard comes up where one types, and leaves a moment after the focus. */
export function giveKeyboard(): void {
  let height = 0
  const page = window.visualViewport!
  const view = Object.assign(new EventTarget(), { offsetTop: 0 })
  Object.defineProperty(view, 'scale', { get: () => page.scale })
  Object.defineProperty(view, 'height', { get: () => innerHeight - height })
  Object.defineProperty(window, 'visualViewport', { value: view })
  const follow = () =>
    setTimeout(() => {
      height = document.activeElement?.matches('textarea') ? 380 : 0
      view.dispatchEvent(new Event('resize'))
    }, 150)
  for (const change of ['focusin', 'focusout']) document.addEventListener(change, follow)
}

/** Until the page has made room, a finger that aims at its lower edge would land on the keyboard. */
export const waitForKeyboard = (page: Page): Promise<void> =>
  expect(page.locator('html')).toHaveAttribute('style', /--ime-height: [1-9]/)
