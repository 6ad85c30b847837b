import { platformBridge } from '@/core/platform/bridgeTypes'

const NOT_TYPED_INTO = new Set([
  'button',
  'submit',
  'reset',
  'checkbox',
  'radio',
  'file',
  'range',
  'color',
  'hidden',
  'image',
])

const isWindowsShell = () => platformBridge()?.platform === 'win32'

/** On Windows, a frameless window may show a focused field without getting its keys: the shell helps. */
export function focusWindowForInput(): void {
  if (!isWindowsShell()) return
  try {
    Promise.resolve(platformBridge()?.windowFocusInput?.()).catch(() => {}) // the field works without, mostly
  } catch {
    // as above
  }
}

function takesText(target: EventTarget | undefined): boolean {
  if (target instanceof HTMLInputElement)
    return !target.disabled && !target.readOnly && !NOT_TYPED_INTO.has(target.type.toLowerCase())
  if (target instanceof HTMLTextAreaElement) return !target.disabled && !target.readOnly
  return target instanceof HTMLElement && target.isContentEditable
}

function onFieldEntered(event: Event): void {
  if (!event.isTrusted || event.defaultPrevented) return
  if (event instanceof PointerEvent && event.button !== 0) return
  if (takesText(event.composedPath()[0])) focusWindowForInput()
}

let uninstall: (() => void) | undefined

/** Asks the Windows shell for the keyboard whenever a text field is entered. The answer ends that. */
export function installWindowsInputFocus(): () => void {
  if (uninstall) return uninstall
  if (!isWindowsShell()) return () => {}
  document.addEventListener('pointerdown', onFieldEntered, true)
  document.addEventListener('focusin', onFieldEntered, true)
  uninstall = () => {
    document.removeEventListener('pointerdown', onFieldEntered, true)
    document.removeEventListener('focusin', onFieldEntered, true)
    uninstall = undefined
  }
  return uninstall
}
