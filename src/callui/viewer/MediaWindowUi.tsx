/*
 * Draws the title bar, toolbar, status panel and menu of a separate video window, and handles its
 * keys and double clicks. Listeners and full screen state belong to that window's document, taken
 * from win, not to the global one. Title and full screen are read afresh while rendering instead
 * of being kept in state, so a counter forces a new render when they may have changed. Panel and
 * menu state come from useViewerPopups, and each way of leaving ends in the close function passed
 * in.
 */
import { useEffect, useEffectEvent, useReducer } from 'react'
import { MediaStatusPanel } from '@/callui/viewer/MediaStatusPanel'
import { MediaViewerControls, type ViewerParts } from '@/callui/viewer/MediaViewerControls'
import { MediaViewerMenu, type PlaceAction } from '@/callui/viewer/MediaViewerMenu'
import { toggleFullscreen } from '@/callui/viewer/toggleFullscreen'
import { useViewerPopups } from '@/callui/viewer/useViewerPopups'
import { runUnlessInteractive } from '@/callui/viewer/viewerState'
import { Button } from '@/look/controls/Button'
import { IconButton } from '@/look/controls/IconButton'

interface MediaWindowUiProps extends ViewerParts {
  win: Window
  /** Brings the video back. */
  close: () => void
}

/** The controls in a video's own window. The page of the program is another document. */
export function MediaWindowUi({ win, readVideo, readSource, close }: MediaWindowUiProps) {
  // The number itself is never read; raising it only makes React render again.
  const [, refresh] = useReducer((round: number) => round + 1, 0)
  const page = win.document
  const { panelOpen, setPanelOpen, point, closeMenu, pinned } = useViewerPopups(page.body)
  const root = page.documentElement
  // Not React state, so it is right only because the fullscreenchange listener below calls
  // refresh.
  const fullscreen = page.fullscreenElement !== null
  const flipFullscreen = () => void toggleFullscreen(root)

  // Escape undoes one layer at a time: first the panel, then full screen, and only then the window
  // itself. With the panel open in full screen, three presses handled here are needed to close the
  // window. A press that another handler has already prevented is left alone.
  const onKey = useEffectEvent((event: KeyboardEvent) => {
    if (event.key === 'F11') {
      event.preventDefault()
      flipFullscreen()
    } else if (event.key === 'Escape' && !event.defaultPrevented) {
      if (panelOpen) {
        event.preventDefault()
        setPanelOpen(false)
      } else if (fullscreen) flipFullscreen()
      else close()
    }
  })
  const onDoubleClick = useEffectEvent((event: MouseEvent) => runUnlessInteractive(event, flipFullscreen))
  useEffect(() => {
    // One abort removes all three listeners, so a listener added here must get the signal too.
    const ends = new AbortController()
    const { signal } = ends
    page.addEventListener('keydown', (event) => onKey(event), { signal })
    page.addEventListener('dblclick', (event) => onDoubleClick(event), { signal })
    const onFullscreen = () => {
      // The class lets styles follow full screen, however it was entered or left.
      page.body.classList.toggle('media-window-is-fullscreen', page.fullscreenElement !== null)
      refresh()
    }
    page.addEventListener('fullscreenchange', onFullscreen, { signal })
    const timer = setInterval(refresh, 1000) // the title may change
    return () => {
      ends.abort()
      clearInterval(timer)
    }
  }, [page])

  // Both remaining choices, 'window' and 'close', bring the video back first; only 'close' then
  // also ends the viewing. The source is read before that, so the close function called is the one
  // that was current at the choice.
  const act = (id: PlaceAction) => {
    const source = readSource()
    if (id === 'fullscreen') flipFullscreen()
    else if (id === 'diagnostics') setPanelOpen(true)
    else {
      close()
      if (id === 'close') source.close?.()
    }
  }
  return (
    <div className={pinned ? 'media-window-ui-pinned' : undefined}>
      <header className="media-window-title">
        <bdi className="ui-cut">{readSource().title}</bdi>
        <IconButton
          className="media-window-back"
          icon="close"
          label="Закрыть окно и вернуть видео в приложение"
          onClick={close}
        />
      </header>
      <nav className={`media-window-controls${pinned ? ' media-window-controls-pinned' : ''}`} aria-label="Медиаокно">
        <MediaViewerControls readVideo={readVideo} readSource={readSource} />
        <Button
          small
          icon="log"
          aria-label="Статус изображения, звука и соединения"
          aria-pressed={panelOpen}
          onClick={() => setPanelOpen(!panelOpen)}
        >
          Статус
        </Button>
        <IconButton
          icon={fullscreen ? 'window' : 'fullscreen'}
          label={fullscreen ? 'Выйти из полного экрана' : 'На весь экран без рамок'}
          aria-pressed={fullscreen}
          onClick={flipFullscreen}
        />
        <Button small icon="arrow-left" aria-label="Вернуть видео в приложение" onClick={close}>
          Вернуть
        </Button>
      </nav>
      {panelOpen && (
        <div className="media-viewer-layer">
          <MediaStatusPanel readVideo={readVideo} readSource={readSource} onClose={() => setPanelOpen(false)} />
        </div>
      )}
      {point && (
        <MediaViewerMenu
          point={point}
          host={page.fullscreenElement ?? page.body}
          readVideo={readVideo}
          readSource={readSource}
          detached
          fullscreen={fullscreen}
          stage={root}
          canWindow
          onClose={closeMenu}
          onAction={act}
        />
      )}
    </div>
  )
}
