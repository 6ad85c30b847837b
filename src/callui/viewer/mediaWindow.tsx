/*
 * Opens a popup, moves the live video element into it, and renders the controls there in a React
 * root of their own. A placeholder keeps the element's spot in the program. Every ending runs
 * through bringBack, whether it starts from a button, either page going away, the regular check or
 * a failed setup.
 */
import { createRoot, type Root } from 'react-dom/client'
import { MediaWindowUi } from '@/callui/viewer/MediaWindowUi'
import { toggleFullscreen } from '@/callui/viewer/toggleFullscreen'
import type { ReadSource } from '@/callui/viewer/viewerSource'
import { getMediaFit, setMediaFit } from '@/callui/viewer/viewerState'
import { furnishWindow } from '@/look/theme/furnishWindow'

/**
 * The check also finds a window that went away without its pagehide being heard.
 */
const CHECK_EVERY_MS = 500
const FEATURES = 'popup=yes,width=1280,height=800'

export interface MediaWindowHandle {
  /** Brings the video back and closes the window. */
  close: () => void
  readonly closed: boolean
  focus: () => void
  fullscreen: () => void
}

/**
 * Gives each window a new name, since window.open would reuse an existing one of the same name.
 * The tenth gets the suffix "a".
 */
let opened = 0

function area(page: Document, className: string): HTMLElement {
  const element = page.createElement('div')
  element.className = className
  return element
}

/** Keeps playing: a move to another document stops it. */
function moveVideo(video: HTMLVideoElement, move: () => void): void {
  move()
  setMediaFit(video, getMediaFit(video))
  void video.play().catch(() => {}) // nobody had started it
}

/** Moves the very element into a window of its own; null when the platform refuses one. */
export function openMediaWindow(
  video: HTMLVideoElement,
  readSource: ReadSource,
  onClosed: () => void,
): MediaWindowHandle | null {
  const parent = video.parentNode
  if (!parent) return null
  const win = window.open('', `tremzor-media-${(++opened).toString(36)}`, FEATURES)
  if (!win) return null

  const placeholder = document.createElement('span')
  placeholder.className = `media-window-placeholder ${video.className}`.trimEnd()
  placeholder.textContent = 'Видео в отдельном окне'
  let page: Document | undefined
  let root: Root | undefined
  let stopStyles: (() => void) | undefined
  let timer: ReturnType<typeof setInterval> | undefined
  let returned = false

  const bringBack = () => {
    // Several triggers may fire for one closing; only the first does the work, so onClosed runs
    // once.
    if (returned) return
    returned = true
    // The order matters: the video has to leave before the window closes. Unmounting waits for a
    // later task, because the call may come from a click handled by that very root.
    const steps = [
      () => {
        clearInterval(timer)
        stopStyles?.()
        win.removeEventListener('pagehide', bringBack)
        removeEventListener('pagehide', bringBack)
      },
      () =>
        moveVideo(video, () => {
          // If the program has removed the placeholder meanwhile, the video goes to the end of its
          // old parent instead.
          if (placeholder.isConnected) placeholder.replaceWith(video)
          else if (video.parentNode !== parent) parent.appendChild(video)
        }),
      () => {
        if (getMediaFit(video) === 'contain') video.style.removeProperty('object-fit') // its place knows what suits it
      },
      () => setTimeout(() => root?.unmount()),
      () => win.closed || win.close(),
      onClosed,
    ]
    for (const step of steps)
      try {
        step()
      } catch {
        // The window may be gone; the video still comes back.
      }
  }
  const isGone = () => {
    try {
      // A changed document means the window was reloaded or led elsewhere, so the controls are
      // gone even though it is open.
      return win.closed || win.document !== page
    } catch {
      return true // it shows another site
    }
  }

  try {
    page = win.document
    page.title = readSource().title
    stopStyles = furnishWindow(win)
    page.documentElement.classList.add('media-window-document')
    page.body.className = 'media-window-body'
    const content = area(page, 'media-window-content')
    const controls = area(page, 'media-window-ui')
    page.body.replaceChildren(content, controls)
    // Must come before the move, while the video still marks the spot.
    parent.insertBefore(placeholder, video)
    moveVideo(video, () => content.append(video))
    root = createRoot(controls)
    root.render(<MediaWindowUi win={win} readVideo={() => video} readSource={readSource} close={bringBack} />)
    timer = setInterval(() => isGone() && bringBack(), CHECK_EVERY_MS)
    win.addEventListener('pagehide', bringBack, { once: true })
    addEventListener('pagehide', bringBack, { once: true })
  } catch (error) {
    // Undoes whatever part of the setup was reached, then lets the caller report the error.
    bringBack()
    throw error
  }
  win.focus()
  return {
    close: bringBack,
    get closed() {
      return returned || isGone()
    },
    focus: () => returned || win.focus(),
    fullscreen: () => void (!returned && toggleFullscreen(win.document.documentElement)),
  }
}
