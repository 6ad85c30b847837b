import { type AndroidViewport, computeViewport, readAndroidViewport, type Viewport } from '@/core/mobile/viewport'
import { isNativeAndroid } from '@/core/platform/nativeRuntime'

declare global {
  interface Window {
    /** The Android app's first report, there before the page's own script runs. */
    __tremzorViewport?: unknown
  }
}

/** While the keyboard rises, the page is resized many times; it follows once, when that has settled. */
const SETTLE_MS = 60
const OTHER_INPUTS = ['button', 'checkbox', 'radio', 'range', 'submit', 'file']

let started = false
let android: AndroidViewport | undefined
let applied: Viewport | undefined
let settling: ReturnType<typeof setTimeout> | undefined

/** Whether the focus is where one types: whoever takes it closes a phone's keyboard. */
export function isEditingField(): boolean {
  const field = document.activeElement
  if (field instanceof HTMLInputElement) return !OTHER_INPUTS.includes(field.type)
  return field instanceof HTMLTextAreaElement || (field instanceof HTMLElement && field.isContentEditable)
}

const markKeyboard = (open: boolean) => document.body.classList.toggle('kb-open', open)

function applyViewport(viewport: Viewport): void {
  markKeyboard(viewport.keyboardOpen)
  const { height, top, keyboardHeight } = viewport
  if (applied?.height === height && applied.top === top && applied.keyboardHeight === keyboardHeight) return
  applied = viewport
  const { style, dataset } = document.documentElement
  style.setProperty('--app-h', `${height}px`)
  style.setProperty('--app-top', `${top}px`)
  style.setProperty('--ime-height', `${keyboardHeight}px`)
  style.setProperty('--kb-height', '0px')
  dataset.viewportManaged = '1'
}

function updateViewport(immediate = false): void {
  clearTimeout(settling)
  const { innerWidth: width, innerHeight: height, visualViewport: visual } = window
  const viewport = computeViewport({ width, height, editing: isEditingField(), android, visual })
  if (!viewport) return
  markKeyboard(viewport.keyboardOpen)
  if (immediate || !viewport.keyboardOpen || !applied) applyViewport(viewport)
  else settling = setTimeout(() => applyViewport(viewport), SETTLE_MS)
}

function followAndroid(): void {
  android = readAndroidViewport(window.__tremzorViewport)
  window.addEventListener('tremzorinsets', (event) => {
    const report = readAndroidViewport((event as CustomEvent<unknown>).detail)
    if (!report) return
    android = report
    updateViewport(true)
  })
}

/** Keeps the page within what the on-screen keyboard leaves of it. */
export function initKeyboardHandling(): void {
  if (started) return
  started = true
  if (isNativeAndroid()) followAndroid()
  const update = () => updateViewport()
  window.visualViewport?.addEventListener('resize', update)
  window.visualViewport?.addEventListener('scroll', update)
  window.addEventListener('resize', update)
  // A press elsewhere moves the focus before it is a click: what it meant mustn't move away from under the finger.
  for (const move of ['focusin', 'focusout']) document.addEventListener(move, () => setTimeout(update))
  document.addEventListener('visibilitychange', () => {
    if (document.visibilityState === 'visible') updateViewport(true)
  })
  window.addEventListener('orientationchange', () => {
    android = undefined
    updateViewport(true)
  })
  updateViewport(true)
}

export const getKeyboardHeight = (): number => applied?.keyboardHeight ?? 0
