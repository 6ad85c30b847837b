import type { DeskState } from '@/link/desk/deskState'
import { useLinkSession } from '@/link/session/sessionState'
import { stopVisitor } from '@/link/session/stopVisitor'
import { Button } from '@/look/controls/Button'
import { Card } from '@/look/controls/Card'

function rights({ trusted, armed }: DeskState): string {
  if (trusted) return trusted === 'view' ? 'Доверенный просмотр' : 'Доверенное управление'
  return armed ? 'Управление включено' : 'Только просмотр'
}

/** Stands above everything on the computer that is seen. */
export function HostHeader({ desk }: { desk: DeskState }) {
  const { peer, peerName } = useLinkSession()
  return (
    <Card className="link-host" aria-label="Текущий сеанс">
      <span className={`link-dot${desk.sharing ? ' link-dot-on' : ''}`} aria-hidden />
      <div>
        <h3>{desk.sharing ? 'Показ экрана' : 'Выберите экран для показа'}</h3>
        <bdi>{peerName || peer}</bdi>
      </div>
      <span className="link-mark link-mark-on">{rights(desk)}</span>
      <Button kind="danger" onClick={stopVisitor}>
        Завершить сеанс
      </Button>
    </Card>
  )
}
