import { useEffect } from 'react'
import { onWindowModeChange, windowMode } from '@/core/window/windowMode'
import { getDeskState } from '@/link/desk/deskState'
import { noticeVisit } from '@/link/session/noticeVisit'
import { linkSessionDisplay } from '@/link/session/sessionDisplay'
import { useLinkSession } from '@/link/session/sessionState'
import { stopVisitor } from '@/link/session/stopVisitor'
import { Button } from '@/look/controls/Button'
import { AlwaysWithinReach } from '@/look/overlay/AlwaysWithinReach'

/** Says on every screen that somebody sees this computer, and stops him. */
export function LinkSessionPlaque() {
  const session = useLinkSession()
  const isSeen = session.phase === 'up' && linkSessionDisplay(session) === 'plaque'
  const name = session.peerName || session.peer
  // Whoever closes the window believes that nobody looks any more. A helper may put it aside again and again.
  useEffect(() => {
    if (!isSeen) return
    let wasTold = false
    return onWindowModeChange(() => {
      const mode = windowMode()
      if (mode === 'shown' || (mode === 'minimized' && wasTold)) return
      wasTold = true
      const steers = getDeskState().armed ? ' и управляет им' : ''
      noticeVisit(`${name} видит ваш экран${steers}`, 'Чтобы остановить, откройте Tremzor.')
    })
  }, [isSeen, name])
  if (!isSeen) return null
  return (
    <AlwaysWithinReach>
      <div className="link-plaque" role="status" title={name}>
        <span className="link-dot link-dot-on" aria-hidden />
        <span className="link-plaque-text">{session.trusted ? `Доверенный сеанс · ${name}` : 'Идёт сеанс'}</span>
        <Button kind="danger" small onClick={stopVisitor}>
          Остановить
        </Button>
      </div>
    </AlwaysWithinReach>
  )
}
