/*
 * Ties one video element to its toolbar, status panel, menu and optional separate window, and
 * returns the pieces for a component to place. The source and the element sit in refs behind
 * stable readers, so long-lived callbacks and the separate window see current values. The handle
 * ref is set only while a separate window is in charge, and the detached state mirrors it for
 * rendering. A change of stream, a change of element or unmounting first brings the video back
 * through restore.
 */
import {
  type MouseEvent,
  type ReactNode,
  type RefObject,
  useCallback,
  useEffect,
  useEffectEvent,
  useLayoutEffect,
  useRef,
  useState,
} from 'react'
import { createPortal } from 'react-dom'
import { MediaStatusPanel } from '@/callui/viewer/MediaStatusPanel'
import { MediaViewerControls } from '@/callui/viewer/MediaViewerControls'
import { MediaViewerMenu, type PlaceAction } from '@/callui/viewer/MediaViewerMenu'
import { type MediaWindowHandle, openMediaWindow } from '@/callui/viewer/mediaWindow'
import { toggleFullscreen } from '@/callui/viewer/toggleFullscreen'
import { useViewerPopups } from '@/callui/viewer/useViewerPopups'
import type { MediaViewerSource } from '@/callui/viewer/viewerSource'
import { runUnlessInteractive } from '@/callui/viewer/viewerState'
import { showToast } from '@/core/notify/toast'
import { Button } from '@/look/controls/Button'
import { IconButton } from '@/look/controls/IconButton'
import { CLEAR_OF_TOASTS } from '@/look/overlay/toastPlace'
import './viewer.css'

export interface MediaViewer {
  /** The video that is viewed. */
  ref: RefObject<HTMLVideoElement | null>
  /** Takes the video element, and nothing when it goes. */
  bind: (video: HTMLVideoElement | null) => void
  /** The container of the video and the toolbar. */
  stageRef: (stage: HTMLElement | null) => void
  context: (event: MouseEvent) => void
  onDoubleClick: (event: MouseEvent) => void
  /** Inside the stage. */
  toolbar: ReactNode
  /** Beside the stage. */
  panel: ReactNode
  /** Into a window of its own, or that window to the front. */
  open: () => void
  /**
   * Does nothing when the video is not in a separate window.
   */
  restore: () => void
  fullscreen: () => void
  detached: boolean
}

/** Gives one live video its viewing controls: fit, volume, full screen, a window of its own, and its status. */
export function useMediaViewer(source: MediaViewerSource): MediaViewer {
  const latest = useRef(source)
  // Without dependencies it runs after each render, and before ordinary effects, so those already
  // read the new source.
  useLayoutEffect(() => {
    latest.current = source
  })
  const ref = useRef<HTMLVideoElement | null>(null)
  const handle = useRef<MediaWindowHandle | null>(null)
  // State and not a ref, because the listener below and the place of the panel must follow when
  // the stage changes.
  const [stage, setStage] = useState<HTMLElement | null>(null)
  const { panelOpen, setPanelOpen, point, openMenu, closeMenu, pinned } = useViewerPopups(stage)
  const [detached, setDetached] = useState(false)
  const [filled, setFilled] = useState(false)

  const readVideo = useCallback(() => ref.current, [])
  const readSource = useCallback(() => latest.current, [])
  const restore = useCallback(() => handle.current?.close(), [])
  const bind = useCallback(
    (video: HTMLVideoElement | null) => {
      if (video === ref.current) return
      // Must run before the ref changes: the old element returns to its place while it is still
      // the current one. This also covers null, when the element goes away.
      restore()
      ref.current = video
    },
    [restore],
  )

  useEffect(() => {
    if (!stage) return undefined
    const page = stage.ownerDocument
    // Another element in full screen does not count, so the buttons speak only for this stage.
    const onFullscreen = () => setFilled(page.fullscreenElement === stage)
    page.addEventListener('fullscreenchange', onFullscreen)
    return () => page.removeEventListener('fullscreenchange', onFullscreen)
  }, [stage])

  // Another stream, or one that ended: nothing of the last viewing stays open.
  const { identity, active } = source
  const forget = useEffectEvent(() => {
    restore()
    setPanelOpen(false)
    closeMenu()
  })
  // Only the cleanup does anything, so nothing happens on the first mount; it runs when identity
  // or active changes and on unmounting.
  useEffect(() => () => forget(), [identity, active])

  const fullscreen = () => {
    readSource().onPresent?.()
    // While the video is in its own window, that window fills the screen, not the emptied stage.
    if (handle.current && !handle.current.closed) return handle.current.fullscreen()
    const target = stage ?? ref.current
    if (target) void toggleFullscreen(target)
  }
  const open = () => {
    readSource().onPresent?.()
    // The window may have closed before the regular check noticed. Restoring then runs the
    // callback below, which clears the handle, so the code goes on to open a new window rather
    // than focusing a dead one.
    if (handle.current?.closed) restore()
    if (handle.current) return handle.current.focus()
    const video = ref.current
    // Only an explicit false refuses; a source that leaves active undefined can still be opened.
    if (!video || readSource().active === false) return
    setPanelOpen(false)
    closeMenu()
    try {
      // Runs on every way of closing, so handle and detached are reset together here and nowhere
      // else.
      const opened = openMediaWindow(video, readSource, () => {
        handle.current = null
        setDetached(false)
      })
      // Null means that no window was opened and the video has not moved.
      if (!opened) return showToast('Разрешите отдельные окна для приложения')
      handle.current = opened
      setDetached(true)
      // The video has left the stage, which would otherwise go on filling the screen with only the
      // placeholder.
      if (stage && document.fullscreenElement === stage) void document.exitFullscreen().catch(() => {})
    } catch {
      // By now openMediaWindow has already put the video back, so only the message remains.
      showToast('Отдельное окно не открылось')
    }
  }
  // When detached, 'window' falls through to the last branch and means the way back. 'close' takes
  // that branch too and ends the viewing after the video has returned.
  const act = (id: PlaceAction) => {
    const { close } = readSource()
    if (id === 'fullscreen') fullscreen()
    else if (id === 'diagnostics') setPanelOpen(true)
    else if (id === 'window' && !detached) open()
    else {
      restore()
      if (id === 'close') close?.()
    }
  }

  const parts = { readVideo, readSource }
  // Clicks and double clicks stop here, so using a button does not also trigger the handlers of
  // the stage around it.
  const toolbar = (
    <nav
      {...{ [CLEAR_OF_TOASTS]: '' }}
      className={`media-viewer-controls${pinned ? ' media-viewer-controls-pinned' : ''}`}
      aria-label="Управление просмотром"
      onClick={(event) => event.stopPropagation()}
      onDoubleClick={(event) => event.stopPropagation()}
    >
      <bdi className="media-viewer-title ui-cut">{source.title}</bdi>
      <MediaViewerControls {...parts} />
      <IconButton
        icon="log"
        label="Статус изображения, звука и соединения"
        aria-pressed={panelOpen}
        onClick={() => setPanelOpen(!panelOpen)}
      />
      {detached ? (
        <IconButton icon="arrow-left" label="Вернуть видео в приложение" onClick={restore} />
      ) : (
        <IconButton icon="window" label="В отдельное окно" onClick={open} />
      )}
      <IconButton
        icon={filled ? 'arrow-down' : 'fullscreen'}
        label={filled ? 'Выйти из полного экрана' : 'На весь экран без рамок'}
        aria-pressed={filled}
        onClick={fullscreen}
      />
      {source.close && <IconButton icon="close" label="Закрыть просмотр" onClick={() => act('close')} />}
    </nav>
  )

  // The panel is drawn into the stage because a browser in full screen shows only what is inside
  // the filling element. The menu's host follows the full screen element for the same reason.
  const panel = (
    <>
      {panelOpen &&
        createPortal(
          <div
            className="media-viewer-layer"
            onClick={(event) => event.stopPropagation()}
            onDoubleClick={(event) => event.stopPropagation()}
            onContextMenu={(event) => event.stopPropagation()}
            onKeyDown={(event) => {
              // Keys pressed in the panel do not reach the components around it, so Escape closes
              // just the panel.
              event.stopPropagation()
              if (event.key !== 'Escape') return
              event.preventDefault()
              setPanelOpen(false)
            }}
          >
            <MediaStatusPanel {...parts} onClose={() => setPanelOpen(false)} />
            <div className="media-viewer-layer-actions">
              <Button small onClick={open}>
                В отдельное окно
              </Button>
              <Button small onClick={fullscreen}>
                На весь экран без рамок
              </Button>
            </div>
          </div>,
          stage ?? document.body,
        )}
      {point && (
        <MediaViewerMenu
          {...parts}
          point={point}
          host={document.fullscreenElement ?? document.body}
          detached={detached}
          fullscreen={filled}
          stage={stage}
          canWindow={detached || source.active !== false}
          onClose={closeMenu}
          onAction={act}
        />
      )}
    </>
  )

  return {
    ref,
    bind,
    stageRef: setStage,
    // The menu is placed by window coordinates, which is why clientX and clientY are used and not
    // page positions.
    context: (event) => openMenu(event, { x: event.clientX, y: event.clientY }),
    onDoubleClick: (event) => runUnlessInteractive(event, fullscreen),
    toolbar,
    panel,
    open,
    restore,
    fullscreen,
    detached,
  }
}
