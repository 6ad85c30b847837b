import { Component, type ErrorInfo, type ReactNode } from 'react'
import { reportLocalError, showLocalErrors } from '@/core/log/errorJournal'
import { rememberCrash } from '@/core/log/lastCrash'
import { Icon } from '@/look/icons/Icon'
import './crash.css'

interface Crashed {
  error: Error | null
}

/** When a screen fails while it is drawn, a restart takes the place of everything inside. */
export class ErrorBoundary extends Component<{ children: ReactNode }, Crashed> {
  override state: Crashed = { error: null }

  static getDerivedStateFromError(error: unknown): Crashed {
    return { error: error instanceof Error ? error : new Error(String(error)) }
  }

  override componentDidCatch(error: Error, { componentStack }: ErrorInfo): void {
    reportLocalError('app', 'unexpected')
    console.error('[ErrorBoundary]', error, componentStack)
    rememberCrash(error, componentStack ?? '')
  }

  override render(): ReactNode {
    const { error } = this.state
    return error ? <RestartScreen message={error.message} /> : this.props.children
  }
}

/** Plain buttons in colours of its own: whatever failed may have been the look. */
const RestartScreen = ({ message }: { message: string }) => (
  <main className="crash">
    <Icon name="satellite" size={36} />
    <h1>Что-то пошло не так</h1>
    <p>{message || 'Неизвестная ошибка'}</p>
    <button type="button" onClick={() => location.reload()}>
      Перезапустить
    </button>
    <button type="button" onClick={() => showLocalErrors()}>
      Журнал ошибок
    </button>
  </main>
)
