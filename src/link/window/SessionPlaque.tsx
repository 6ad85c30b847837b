import { linkSessionDisplay } from '@/link/session/sessionDisplay'
import { useLinkSession } from '@/link/session/sessionState'
import { stopVisitor } from '@/link/session/stopVisitor'
import { Button } from '@/look/controls/Button'
import { AlwaysWithinReach } from '@/look/overlay/AlwaysWithinReach'

/** Says on every screen that somebody sees this computer, and stops him. */
export function LinkSessionPlaque() {
  const session = useLinkSession()
  if (session.phase !== 'up' || linkSessionDisplay(session) !== 'plaque') return null
  const name = session.peerName || session.peer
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
