import { STAYS_USABLE } from './overlayStack'

let layer: HTMLElement | undefined

/** The element that holds what lies above dialogs and below toasts, made anew when it left the page. */
export function urgentLayer(): HTMLElement {
  if (layer?.isConnected) return layer
  layer = document.createElement('div')
  layer.className = 'ui-urgent-layer'
  layer.setAttribute(STAYS_USABLE, '')
  document.body.append(layer)
  return layer
}
