import { useEffect, useId, useRef, useState } from 'react'
import { showToast } from '@/core/notify/toast'
import { platformBridge } from '@/core/platform/bridgeTypes'
import { detectPlatform } from '@/core/platform/detect'
import { acceptLinkRequest } from '@/link/session/acceptRequest'
import { endLinkSession } from '@/link/session/endSession'
import { isIncomingRequest, linkSessionDisplay } from '@/link/session/sessionDisplay'
import { getLinkSession, type LinkSessionState } from '@/link/session/sessionState'
import { Button } from '@/look/controls/Button'
import { Icon } from '@/look/icons/Icon'
import { AlwaysWithinReach } from '@/look/overlay/AlwaysWithinReach'
import { isWindowFocused, notificationsEnabled } from '@/xmpp/notify/desktopNotification'

/** Whether it is still this request that waits. */
function isLinkRequestCurrent({ sid, peer }: LinkSessionState): boolean {
  const session = getLinkSession()
  return isIncomingRequest(session) && session.sid === sid && session.peer === peer
}

/** A press that was meant for what lay there before lets nobody in, nor do those that follow it quickly. */
const LOOK_FIRST_MS = 700

function useLookedAt(): [lookedAt: boolean, onPress: () => void] {
  const [lookedAt, setLookedAt] = useState(false)
  const [earlyPresses, setEarlyPresses] = useState(0)
  useEffect(() => {
    const timer = setTimeout(() => setLookedAt(true), LOOK_FIRST_MS)
    return () => clearTimeout(timer)
  }, [earlyPresses])
  return [lookedAt, () => !lookedAt && setEarlyPresses((count) => count + 1)]
}

interface LinkSupportRequestProps {
  link: LinkSessionState
  onOpenLink: () => void
}

/** Somebody asks for a session on this device. */
export function LinkSupportRequest({ link, onOpenLink }: LinkSupportRequestProps) {
  const id = useId()
  const notified = useRef(false)
  const [lookedAt, onPress] = useLookedAt()
  const host = linkSessionDisplay(link) === 'plaque'

  useEffect(() => {
    let shown = true
    const notify = async () => {
      if (detectPlatform() !== 'desktop' || !platformBridge()?.notifyShow || !notificationsEnabled()) return
      const focused = await isWindowFocused()
      if (!shown || focused || notified.current || !isLinkRequestCurrent(link) || !notificationsEnabled()) return
      notified.current = true
      await platformBridge()?.notifyShow?.({ title: 'Запрос поддержки', body: 'Откройте Tremzor, чтобы ответить.' })
    }
    notify().catch(() => {}) // the card is there anyway
    return () => void (shown = false)
  }, [link])

  const accept = (control: boolean) => {
    if (!isLinkRequestCurrent(link)) return
    const problem = acceptLinkRequest({ control })
    if (problem) showToast(problem)
    else if (host) onOpenLink() // where the monitor is chosen
  }
  const decline = () => {
    if (isLinkRequestCurrent(link)) endLinkSession()
  }

  const name = link.peerName || link.peer
  return (
    <AlwaysWithinReach>
      <section className="link-request" aria-labelledby={id} onPointerDown={onPress}>
        <div className="link-request-who" role="status">
          <Icon name="link" size={24} />
          <div>
            <strong id={id}>Запрос поддержки</strong>
            <bdi>{name}</bdi>
            {name !== link.peer && <bdi className="ui-hint">{link.peer}</bdi>}
          </div>
        </div>
        {host && <p>Выберите режим: полный доступ с управлением или только просмотр экрана.</p>}
        {host ? (
          <div className="ui-buttons link-request-answers">
            <Button kind="filled" wide disabled={!lookedAt} onClick={() => accept(true)}>
              Разрешить с управлением
            </Button>
            <Button disabled={!lookedAt} onClick={() => accept(false)}>
              Разрешить просмотр
            </Button>
            <Button kind="danger" onClick={decline}>
              Отклонить
            </Button>
          </div>
        ) : (
          <div className="ui-buttons link-request-answers">
            <Button onClick={decline}>Отклонить</Button>
            <Button kind="filled" disabled={!lookedAt} onClick={() => accept(false)}>
              Принять
            </Button>
          </div>
        )}
      </section>
    </AlwaysWithinReach>
  )
}
