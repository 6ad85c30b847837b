import { act, type ReactNode } from 'react'
import { createRoot } from 'react-dom/client'

Object.assign(globalThis, { IS_REACT_ACT_ENVIRONMENT: true })

/** Renders into the page for a test. The answer removes it again. */
export function mount(node: ReactNode): () => void {
  const host = document.body.appendChild(document.createElement('div'))
  const root = createRoot(host)
  act(() => root.render(node))
  return () => {
    act(() => root.unmount())
    host.remove()
  }
}

/** Sends an event and lets everything it changes settle; true when nothing prevented its default. */
export function send(target: EventTarget, event: Event): boolean {
  let untaken = true
  act(() => {
    untaken = target.dispatchEvent(event)
  })
  return untaken
}

/** A key pressed where the focus is. */
export const press = (key: string, options: KeyboardEventInit = {}): boolean =>
  send(
    document.activeElement ?? document.body,
    new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true, ...options }),
  )

/** The button with this text. */
export const button = (text: string): HTMLButtonElement | undefined =>
  [...document.querySelectorAll('button')].find((element) => element.textContent === text)
