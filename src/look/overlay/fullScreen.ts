import { toastRoot } from '@/core/notify/toast'
import { urgentLayer } from './urgentLayer'

/*
 * While an element fills the screen, the browser draws nothing beside it and lets nothing else be pressed. So what
 * opens then moves into it, and back when it ends.
 */

const guests = new Set<Element>()

/** Keeps the focus, scroll positions and films where the browser can. */
function move(element: Element, into: Element): void {
  if (element.parentNode === into) return
  if ('moveBefore' in into && element.isConnected)
    (into.moveBefore as (node: Node, before: null) => void)(element, null)
  else into.append(element)
}

/** The element that fills the screen, if it can hold others. */
function hostElement(): Element | undefined {
  const element = document.fullscreenElement
  return element && !(element instanceof HTMLMediaElement) && element !== document.documentElement ? element : undefined
}

/** For an overlay that has just come. The answer must run before it is taken off the page. */
export function layAboveFullScreen(overlay: Element): () => void {
  const host = hostElement()
  if (host && !overlay.contains(host)) {
    move(overlay, host)
    guests.add(overlay)
  } else if (document.fullscreenElement instanceof HTMLMediaElement) {
    void document.exitFullscreen().catch(() => {}) // a film shows nothing above itself
  }
  return () => {
    if (guests.delete(overlay)) document.body.append(overlay) // where React looks for it
  }
}

function onChange(): void {
  const host = hostElement()
  for (const layer of [urgentLayer(), toastRoot()]) move(layer, host ?? document.body)
  if (host) return
  for (const overlay of guests) move(overlay, document.body)
  guests.clear()
}

export function followFullScreen(): void {
  document.addEventListener('fullscreenchange', onChange)
}
