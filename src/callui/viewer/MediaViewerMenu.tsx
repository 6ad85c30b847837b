/*
 * Builds the list of actions for a viewed video, draws it through a portal into the given host,
 * and handles focus and keys while it is open. The menu starts at the requested point, is
 * measured, and is then moved to fit the window. Mute and fit act on the video right here, while
 * the other choices go to the caller through onAction. The page is reached through ownerDocument
 * and defaultView, since the global document may belong to another window.
 */
import {
  Fragment,
  type KeyboardEvent,
  type SyntheticEvent,
  useEffect,
  useEffectEvent,
  useLayoutEffect,
  useRef,
  useState,
} from 'react'
import { createPortal } from 'react-dom'
import { useViewing, type ViewerParts, ViewerVolume } from '@/callui/viewer/MediaViewerControls'
import { hasOwnSound } from '@/callui/viewer/viewerSource'
import { canFullscreen, flipMediaFit, toggleMediaMute } from '@/callui/viewer/viewerState'
import { keepInWindow } from '@/look/menu/placement'

/** What concerns the place of the viewing. The menu does the rest itself. */
export type PlaceAction = 'fullscreen' | 'window' | 'close' | 'diagnostics'
type ViewerAction = 'mute' | 'fit' | PlaceAction

interface MenuFlags {
  audio: boolean
  muted: boolean
  cover: boolean
  fullscreen: boolean
  detached: boolean
  /**
   * True only when the source brings its own close function.
   */
  closable: boolean
}

interface MediaMenuItem {
  id: ViewerAction
  label: string
  /** A line before it. */
  separator: boolean
}

/**
 * The order is fixed. Mute and closing are left out when they do not apply; an action that is
 * merely impossible now stays listed and is disabled by the component.
 */
function mediaMenuItems({ audio, muted, cover, fullscreen, detached, closable }: MenuFlags): MediaMenuItem[] {
  const item = (id: ViewerAction, label: string, separator = false) => ({ id, label, separator })
  return [
    ...(audio ? [item('mute', muted ? 'Включить звук у меня' : 'Выключить звук у меня')] : []),
    item('fit', cover ? 'Вписать изображение целиком' : 'Заполнить окно'),
    item('fullscreen', fullscreen ? 'Выйти из полного экрана' : 'На весь экран'),
    item('window', detached ? 'Вернуть в приложение' : 'В отдельное окно'),
    ...(closable ? [item('close', 'Закрыть просмотр')] : []),
    item('diagnostics', 'Диагностика и журнал', true),
  ]
}

interface MediaViewerMenuProps extends ViewerParts {
  point: { x: number; y: number }
  /** In the window of the video. */
  host: Element
  detached: boolean
  fullscreen: boolean
  /** What would fill the screen; without one, the video itself. */
  stage: Element | null
  /**
   * Enables the item that moves the video out of the program or back into it.
   */
  canWindow: boolean
  onClose: () => void
  onAction: (id: PlaceAction) => void
}

/**
 * React events climb from a portal to the components that render it, so without this a click in
 * the menu would also reach their handlers.
 */
const inside = (event: SyntheticEvent) => event.stopPropagation()

/** What can be done with a viewed video. It lives in the video's window, which may be another than the program's. */
export function MediaViewerMenu(props: MediaViewerMenuProps) {
  const { point, host, detached, fullscreen, stage, canWindow, onClose, onAction } = props
  const viewing = useViewing(props)
  const { video, source, fit, sound } = viewing
  const menu = useRef<HTMLDivElement>(null)
  // The raw point serves the first layout only; the layout effect corrects it before the browser
  // paints.
  const [place, setPlace] = useState({ left: point.x, top: point.y })
  const audio = hasOwnSound(source)

  useLayoutEffect(() => {
    const element = menu.current
    const view = element?.ownerDocument.defaultView
    if (!element || !view) return undefined
    const arrange = () => {
      const size = { width: element.offsetWidth, height: element.offsetHeight }
      setPlace(keepInWindow(point.x, point.y, size, { width: view.innerWidth, height: view.innerHeight }))
    }
    arrange()
    view.addEventListener('resize', arrange)
    return () => view.removeEventListener('resize', arrange)
  }, [point])

  // Lets the listeners below be registered once and still call the newest onClose.
  const close = useEffectEvent(onClose)
  useEffect(() => {
    const element = menu.current
    const page = element?.ownerDocument
    const view = page?.defaultView
    if (!element || !page || !view) return undefined
    const before = page.activeElement as HTMLElement | null
    element.querySelector<HTMLElement>('.ui-menu-item:enabled')?.focus({ preventScroll: true })
    // Listens in the capture phase, so a press is noticed even where an element stops its
    // propagation.
    const onPress = ({ target }: Event) => {
      if (!element.contains(target as Node)) close()
    }
    const onKey = (event: globalThis.KeyboardEvent) => {
      if (event.key !== 'Escape') return
      event.preventDefault()
      // The window hears the key before the document does. Without this stop, the same Escape
      // would go on to MediaWindowUi and could close the whole window.
      event.stopImmediatePropagation()
      close()
    }
    view.addEventListener('pointerdown', onPress, true)
    view.addEventListener('keydown', onKey, true)
    return () => {
      view.removeEventListener('pointerdown', onPress, true)
      view.removeEventListener('keydown', onKey, true)
      // Waiting for a later task keeps any focus that the chosen action has taken meanwhile. Only
      // if focus was lost to the body does it return to where it was before the menu.
      setTimeout(() => {
        const left = !page.activeElement || page.activeElement === page.body
        if (left && before?.isConnected) before.focus({ preventScroll: true })
      })
    }
  }, [])

  const move = (event: KeyboardEvent) => {
    event.stopPropagation()
    const slides = (event.target as Element).matches('input')
    // A slider needs arrows, Home and End for its own value, so only Tab leads away from it.
    if (slides && event.key !== 'Tab') return
    const stops = [...event.currentTarget.querySelectorAll<HTMLElement>('button:enabled, input:enabled')]
    const at = stops.indexOf(event.target as HTMLElement)
    const back = event.key === 'ArrowUp' || (event.key === 'Tab' && event.shiftKey)
    // The position may run past either end. With five stops, ArrowDown on the last gives 5, and 5
    // % 5 is 0, the first; ArrowUp on the first gives -1, which at() takes as the last. Any other
    // key finds undefined and keeps its usual effect.
    const next = { ArrowDown: at + 1, ArrowUp: at - 1, Tab: back ? at - 1 : at + 1, Home: 0, End: -1 }[event.key]
    if (next === undefined) return
    event.preventDefault()
    stops.at(next % stops.length)?.focus()
  }
  // Diagnostics work without a video element; the other actions need one. Leaving full screen
  // stays possible even where entering it is not.
  const possible = (id: ViewerAction) =>
    id === 'diagnostics' ||
    (video !== null &&
      (id !== 'fullscreen' || fullscreen || canFullscreen(stage ?? video)) &&
      (id !== 'window' || canWindow))
  const flags = { audio, muted: sound.muted, cover: fit === 'cover', fullscreen, detached }
  return createPortal(
    <div
      ref={menu}
      className="ui-menu media-viewer-menu"
      role="menu"
      aria-label="Действия просмотра"
      style={place}
      onKeyDown={move}
      onClick={inside}
      onDoubleClick={inside}
      onPointerDown={inside}
      onContextMenu={(event) => {
        event.preventDefault()
        event.stopPropagation()
      }}
    >
      <strong className="media-viewer-menu-title ui-cut">{source.title}</strong>
      {audio && (
        <div className="media-viewer-menu-volume">
          <span>Громкость у меня </span>
          <ViewerVolume {...viewing} />
        </div>
      )}
      {mediaMenuItems({ ...flags, closable: Boolean(source.close) }).map(({ id, label, separator }) => (
        <Fragment key={id}>
          {separator && <hr className="ui-menu-separator" />}
          <button
            type="button"
            role="menuitem"
            className="ui-menu-item"
            disabled={!possible(id)}
            onClick={() => {
              // Closing is requested before the action, whichever item was chosen.
              onClose()
              if (id === 'mute') toggleMediaMute(video, source.viewerAudio)
              else if (id === 'fit') flipMediaFit(video)
              else onAction(id)
            }}
          >
            {label}
          </button>
        </Fragment>
      ))}
    </div>,
    host,
  )
}
