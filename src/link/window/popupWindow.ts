import { furnishWindow } from '@/look/theme/furnishWindow'

/** Always the same, so that there is at most one. */
const LINK_WINDOW_NAME = 'tremzor-link'
const CHECK_EVERY_MS = 500

export interface LinkPopupWindow {
  /** Where the panel is drawn. */
  root: HTMLElement
  win: Window
  /** From the program's side: `onClosed` isn't called. */
  close: () => void
}

/** None where the platform refuses windows. `onClosed`: the user closed it. */
export function openLinkPopupWindow(title: string, onClosed: () => void): LinkPopupWindow | null {
  let win: Window | null = null
  let page: Document
  let stopStyles: () => void
  const root = document.createElement('div')
  root.className = 'link-window'
  try {
    // Without an address: a page that is loaded into a window which is still there would replace what is drawn.
    win = window.open('', LINK_WINDOW_NAME)
    if (!win) return null
    page = win.document
    page.title = title
    stopStyles = furnishWindow(win)
    page.body.className = 'link-window-body'
    page.body.replaceChildren(root)
  } catch {
    win?.close()
    return null
  }
  const opened = win

  let finished = false
  const finish = (byUser: boolean) => {
    if (finished) return
    finished = true
    stopStyles()
    clearInterval(timer)
    opened.removeEventListener('pagehide', onHide)
    removeEventListener('pagehide', close)
    if (byUser) onClosed()
  }
  const onHide = () => finish(true)
  const close = () => {
    finish(false)
    try {
      opened.close()
    } catch {
      // It is gone already.
    }
  }
  const timer = setInterval(() => opened.closed && finish(true), CHECK_EVERY_MS)
  opened.addEventListener('pagehide', onHide)
  addEventListener('pagehide', close) // this page draws it: without it the picture would stand still
  opened.focus()
  return { root, win: opened, close }
}
