import { useEffect, useEffectEvent, useState } from 'react'
import { createPortal } from 'react-dom'
import { VoiceSwitches } from '@/cabinui/bar/CabinCallBar'
import { useCabinSnapshot } from '@/cabins/list/useCabinSnapshot'
import { CallPipDock } from '@/callui/bar/CallPipDock'
import { detectPlatform } from '@/core/platform/detect'
import { minimizeCall } from '@/core/ports'
import { endLinkSession } from '@/link/session/endSession'
import { useLinkAside } from '@/link/session/linkAside'
import { type LinkPopupWindow, openLinkPopupWindow } from '@/link/window/popupWindow'
import { LinkSessionPanel } from '@/link/window/SessionPanel'
import { Button } from '@/look/controls/Button'
import { AlwaysWithinReach } from '@/look/overlay/AlwaysWithinReach'
import { Overlay } from '@/look/overlay/Overlay'

const stay = () => {}

function CabinVoice() {
  const isHeard = useCabinSnapshot(({ voice }) => voice !== 'off')
  return (
    isHeard && (
      <div className="link-cabin" role="toolbar" aria-label="Каюта">
        <span>Каюта</span>
        <VoiceSwitches />
      </div>
    )
  )
}

/** Fills the window again. A call would lie behind. */
function fillWindow(): void {
  useLinkAside.setState({ isAside: false })
  minimizeCall()
}

const WayBack = ({ title }: { title: string }) => (
  <AlwaysWithinReach>
    <div className="link-plaque link-way-back" role="status" title={title}>
      <span className="link-dot link-dot-on" aria-hidden />
      <span className="link-plaque-text">{title}</span>
      <Button small onClick={fillWindow}>
        Вернуться
      </Button>
    </div>
  </AlwaysWithinReach>
)

/** A window of its own beside the desktop program, else the whole of the program's. Only its button ends the session. */
export function LinkSessionWindow({ title }: { title: string }) {
  const [popup, setPopup] = useState<LinkPopupWindow | null>()
  const { isAside } = useLinkAside()
  const open = useEffectEvent(() =>
    detectPlatform() === 'desktop' ? openLinkPopupWindow(title, endLinkSession) : null,
  )
  useEffect(() => {
    let opened: LinkPopupWindow | null = null
    const timer = setTimeout(() => {
      opened = open()
      setPopup(opened)
      if (!opened) fillWindow()
    })
    return () => {
      clearTimeout(timer)
      opened?.close()
    }
  }, [])

  if (popup === undefined) return null
  if (popup) return createPortal(<LinkSessionPanel />, popup.root)
  if (isAside) return <WayBack title={title} />
  return (
    <Overlay modal onDismiss={stay} firstFocus={(overlay) => overlay.querySelector<HTMLElement>('.link-window')}>
      <div className="link-window link-window-within" role="dialog" aria-modal aria-label={title} tabIndex={-1}>
        <LinkSessionPanel />
        {/* Whoever talks to others meanwhile still switches his microphone off. */}
        <CabinVoice />
        <CallPipDock first />
      </div>
    </Overlay>
  )
}
