import { useCallback, useEffect, useState } from 'react'
import { autoHideMediaControls } from '@/callui/viewer/autoHideControls'
import { isOnPopup, viewerMenuAnchor } from '@/callui/viewer/viewerState'

interface Point {
  x: number
  y: number
}

/** The menu and the status panel of a viewed video, never both at once. The stage asks for the menu. */
export function useViewerPopups(stage: HTMLElement | null) {
  const [panelOpen, setPanelOpen] = useState(false)
  const [point, setPoint] = useState<Point>()
  const openMenu = useCallback(
    (event: Pick<Event, 'target' | 'preventDefault' | 'stopPropagation'>, at: Point) => {
      if (isOnPopup(event.target, stage)) return
      event.preventDefault()
      event.stopPropagation()
      setPanelOpen(false)
      setPoint(at)
    },
    [stage],
  )
  useEffect(() => {
    if (!stage) return undefined
    const stopHiding = autoHideMediaControls(stage)
    const onContext = (event: MouseEvent) => openMenu(event, { x: event.clientX, y: event.clientY })
    const onKey = (event: KeyboardEvent) => {
      if (event.key === 'ContextMenu' || (event.key === 'F10' && event.shiftKey))
        openMenu(event, viewerMenuAnchor(stage))
    }
    stage.addEventListener('contextmenu', onContext)
    stage.addEventListener('keydown', onKey)
    return () => {
      stage.removeEventListener('contextmenu', onContext)
      stage.removeEventListener('keydown', onKey)
      stopHiding()
    }
  }, [stage, openMenu])
  return {
    panelOpen,
    setPanelOpen,
    /** Where the menu is open. */
    point,
    openMenu,
    closeMenu: () => setPoint(undefined),
    /** The controls stay while one of them is open. */
    pinned: panelOpen || point !== undefined,
  }
}
