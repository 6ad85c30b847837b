import { useLayoutEffect, useRef } from 'react'
import { showToast } from '@/core/notify/toast'
import { writeElsewhere } from '@/core/window/writing'
import { endLinkSession } from '@/link/session/endSession'
import { retryLinkRequest } from '@/link/session/retryRequest'
import { type LinkSessionState, useLinkSession } from '@/link/session/sessionState'
import { LinkSessionView } from '@/link/view/SessionView'
import { Button } from '@/look/controls/Button'
import { IconButton } from '@/look/controls/IconButton'

const TRUSTED_STATES = { view: 'Доверенный просмотр', control: 'Доверенное управление' }

function stateLine({ phase, lost, trusted, note }: LinkSessionState): string {
  if (phase !== 'up') return note
  if (lost) return 'Связь оборвалась – восстанавливаем'
  return trusted ? TRUSTED_STATES[trusted] : 'Сеанс идёт'
}

function tryAgain(): void {
  const problem = retryLinkRequest()
  if (problem) showToast(problem)
}

/** Fills the session's window. It may be another one than the program's: no control here opens anything over the page. */
export function LinkSessionPanel() {
  const session = useLinkSession()
  const { phase, peerName, lost, note } = session
  const panel = useRef<HTMLDivElement>(null)
  useLayoutEffect(() => writeElsewhere(panel.current!.ownerDocument), []) // ends before the focus goes back
  return (
    <div ref={panel} className="link-panel">
      <header className="link-panel-head">
        <strong dir="auto">{peerName || 'Link'}</strong>
        <span role="status" className={phase === 'up' && lost ? 'link-warn' : undefined}>
          {stateLine(session)}
        </span>
        <IconButton icon="close" label="Завершить сеанс" onClick={endLinkSession} />
      </header>
      {phase === 'up' ? (
        <LinkSessionView full />
      ) : phase === 'ask' ? (
        <div className="link-panel-words" role="alertdialog" aria-label="Повторить подключение?">
          <h2>Повторить подключение?</h2>
          <p>{note}</p>
          <div className="ui-buttons">
            <Button kind="filled" onClick={tryAgain}>
              Повторить
            </Button>
            <Button onClick={endLinkSession}>Закрыть</Button>
          </div>
        </div>
      ) : (
        <div className="link-panel-words">
          <p>{note}</p>
        </div>
      )}
    </div>
  )
}
