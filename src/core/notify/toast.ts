import { log } from '@/core/log/logger'
import { plainText } from '@/core/log/serializeLogData'
import { toastsChanged } from '@/core/ports'

export interface ToastOptions {
  /** Stays until it is closed or newer toasts push it out. */
  sticky?: boolean
  /** Says how something is done: gone before the user is elsewhere. */
  brief?: boolean
  /** Has time, and nothing to do with what the user is at: steps aside while a dialog or a phone's keyboard is open. */
  patient?: boolean
  /** Stays, patiently, while it is true: told how to end it. The answer is called when it has gone. */
  until?: (end: () => void) => () => void
  action?: { label: string; onClick: () => void }
}

const TOAST_DURATION_MS = 8000
const BRIEF_MS = 3000
const LEAVING_MS = 220
const MAX_TOASTS = 4

let root: HTMLElement | undefined
/** What the button of a toast does. */
const actions = new WeakMap<Element, () => void>()
/** What is to be called when a toast has gone. */
const partings = new WeakMap<Element, () => void>()

function part(toast: Element): void {
  const tell = partings.get(toast)
  partings.delete(toast)
  tell?.()
}

function drop(toast: Element): void {
  part(toast)
  toast.remove()
}

/** The element that holds every toast, made anew when it left the page. */
export function toastRoot(): HTMLElement {
  if (root?.isConnected) return root
  root = document.createElement('div')
  root.id = 'toast-root'
  document.body.append(root)
  return root
}

function element<K extends 'div' | 'button'>(tag: K, className: string, text = ''): HTMLElementTagNameMap[K] {
  const made = document.createElement(tag)
  made.className = className
  made.textContent = text
  if (made instanceof HTMLButtonElement) made.type = 'button'
  return made
}

/** Calls back once the page has been seen for that long: nobody reads a notice in a pocket. */
function afterSeen(duration: number, tell: () => void): void {
  let timer: ReturnType<typeof setTimeout> | undefined
  const look = () => {
    clearTimeout(timer)
    if (!document.hidden) timer = setTimeout(end, duration)
  }
  const end = () => {
    document.removeEventListener('visibilitychange', look)
    tell()
  }
  document.addEventListener('visibilitychange', look)
  look()
}

/** Shows a short notice that doesn't block anything. */
export function showToast(text: string, options: ToastOptions = {}): void {
  const { until, sticky = until !== undefined, brief = false, patient = until !== undefined, action } = options
  const shown = text.trim() || 'Ошибка'
  log.info('ui', 'toast', { text: shown.slice(0, 200), sticky })

  const toast = element('div', patient ? 'toast patient' : 'toast')
  toast.role = 'alert'
  let left = false
  const leave = () => {
    if (left) return
    left = true
    part(toast)
    toast.classList.add('out')
    setTimeout(() => {
      toast.remove()
      toastsChanged()
    }, LEAVING_MS)
  }

  const content = element('div', 'toast-content')
  content.append(element('div', 'toast-text', shown))
  if (action) {
    const button = element('button', 'toast-action', action.label)
    button.addEventListener('click', () => {
      if (left || !toast.isConnected) return
      try {
        action.onClick()
      } catch (error) {
        log.warn('ui', 'toast action failed', error)
      }
      leave()
    })
    content.append(button)
    actions.set(toast, action.onClick)
  }
  const close = element('button', 'toast-close', '✕')
  close.title = 'Закрыть'
  close.ariaLabel = 'Закрыть уведомление'
  close.addEventListener('click', leave)
  toast.append(content, close)

  const parent = toastRoot()
  const others = [...parent.querySelectorAll(':scope > .toast')]
  // Who presses again is told again, but on a phone the same words four times would cover what he is to change.
  const saysSame = (other: Element) => other.textContent === toast.textContent && actions.get(other) === action?.onClick
  others.filter(saysSame).forEach(drop)
  parent.append(toast)
  for (const old of [...parent.querySelectorAll(':scope > .toast')].slice(0, -MAX_TOASTS)) drop(old)
  toastsChanged()
  if (until) partings.set(toast, until(leave))
  if (!sticky) afterSeen(brief ? BRIEF_MS : TOAST_DURATION_MS, leave)
}

/** What they say, and what their buttons do, was for whoever was signed in. */
export function clearToasts(): void {
  for (const toast of toastRoot().querySelectorAll(':scope > .toast')) drop(toast)
  toastsChanged()
}

/** From now on an alert shows a toast and doesn't stop the page. */
export function installAlertToast(): void {
  window.alert = (message?: unknown) => showToast(plainText(message ?? ''))
  log.info('app', 'alert() routed to non-blocking toast')
}
