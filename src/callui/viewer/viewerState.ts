import type { ViewerAudio } from '@/callui/viewer/viewerSource'

type MediaFit = 'contain' | 'cover'

/** How an element is viewed. It goes with the element from window to window. */
interface ViewingState {
  fit: MediaFit
  lastAudible: number
}

const CHANGE = 'tremzor-media-viewer-change'
const states = new WeakMap<Element, ViewingState>()

function mediaViewerState(element: Element): ViewingState {
  const known = states.get(element) ?? { fit: 'contain', lastAudible: 1 }
  states.set(element, known)
  return known
}

const maxOf = (max: number | undefined) => (Number.isFinite(max) ? Math.min(3, Math.max(1, max!)) : 1)

const clampMediaVolume = (value: number, max = 1): number =>
  Number.isFinite(value) ? Math.min(maxOf(max), Math.max(0, value)) : 0

const tell = (element: Element) => element.dispatchEvent(new Event(CHANGE))

export function onMediaViewerChange(element: Element | null | undefined, listener: () => void): () => void {
  const events = [CHANGE, 'volumechange']
  for (const event of events) element?.addEventListener(event, listener)
  return () => events.forEach((event) => element?.removeEventListener(event, listener))
}

export const getMediaFit = (element: Element | null | undefined): MediaFit =>
  element ? mediaViewerState(element).fit : 'contain'

export function setMediaFit(element: HTMLElement | null | undefined, fit: MediaFit): void {
  if (!element) return
  mediaViewerState(element).fit = fit === 'cover' ? 'cover' : 'contain'
  element.style.setProperty('object-fit', getMediaFit(element), 'important') // over the style of any place
  tell(element)
}

export const flipMediaFit = (element: HTMLElement | null | undefined): void =>
  setMediaFit(element, getMediaFit(element) === 'cover' ? 'contain' : 'cover')

interface MediaVolume {
  max: number
  volume: number
  muted: boolean
}

export function readMediaVolume(element: HTMLMediaElement | null | undefined, audio?: ViewerAudio): MediaVolume {
  const max = maxOf(audio?.maxVolume)
  const volume = clampMediaVolume(audio ? audio.readVolume() : (element?.volume ?? 0), max)
  const muted = audio ? (audio.readMuted?.() ?? volume === 0) : !element || element.muted || volume === 0
  return { max, volume, muted }
}

export function setMediaVolume(element: HTMLMediaElement | null | undefined, value: number, audio?: ViewerAudio): void {
  if (!element) return
  const volume = clampMediaVolume(value, audio?.maxVolume)
  if (volume > 0) mediaViewerState(element).lastAudible = volume
  if (audio) {
    audio.setVolume(volume)
    if (volume > 0) audio.setMuted?.(false)
  } else {
    element.volume = volume
    if (volume > 0) element.muted = false
  }
  tell(element)
}

export function toggleMediaMute(element: HTMLMediaElement | null | undefined, audio?: ViewerAudio): void {
  if (!element) return
  const { volume, muted, max } = readMediaVolume(element, audio)
  const state = mediaViewerState(element)
  if (!muted && volume > 0) state.lastAudible = volume
  if (audio?.setMuted) audio.setMuted(!muted)
  else if (audio) audio.setVolume(muted ? clampMediaVolume(state.lastAudible, max) || 1 : 0)
  else {
    if (muted && volume === 0) element.volume = clampMediaVolume(state.lastAudible) || 1
    element.muted = !muted
  }
  tell(element)
}

export const formatMeasure = (value: number | undefined, unit: string, decimals = 0): string =>
  value === undefined ? 'Недоступно' : `${value.toFixed(decimals)} ${unit}`

const CONTROLS = 'button, input, select, textarea, a[href]'
const POPUPS = '[role="dialog"], [role="menu"]'

/** Elements of another window are no `Element` of this one. */
const isWithin = (target: EventTarget | null, selector: string): boolean =>
  Boolean((target as Partial<Element> | null)?.closest?.(selector))

/** On a dialog or menu, but not merely in the one that the whole stage lies in. */
export function isOnPopup(target: EventTarget | null, stage: EventTarget | null): boolean {
  const popup = (target as Partial<Element> | null)?.closest?.(POPUPS)
  return Boolean(popup && !popup.contains(stage as Node | null))
}

interface PressEvent {
  target: EventTarget | null
  currentTarget: EventTarget | null
  defaultPrevented: boolean
  preventDefault: () => void
}

export function runUnlessInteractive(event: PressEvent, action: () => void): void {
  if (event.defaultPrevented || isWithin(event.target, CONTROLS) || isOnPopup(event.target, event.currentTarget)) return
  event.preventDefault()
  action()
}

type FilmElement = HTMLVideoElement & { webkitEnterFullscreen?: () => void }

export const filmIn = (element: Element): FilmElement | null =>
  element.matches('video') ? (element as FilmElement) : element.querySelector('video')

export function canFullscreen(element: Element | null | undefined): boolean {
  if (!element) return false
  const able = element.ownerDocument.fullscreenEnabled && typeof element.requestFullscreen === 'function'
  return able || typeof filmIn(element)?.webkitEnterFullscreen === 'function'
}

/** Where a menu opens that no pointer asked for. */
export function viewerMenuAnchor(element: Element): { x: number; y: number } {
  const { left, top, width, height } = element.getBoundingClientRect()
  return { x: left + Math.min(120, width / 2), y: top + Math.min(80, height / 2) }
}
