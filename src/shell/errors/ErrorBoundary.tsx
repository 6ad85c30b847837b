import { Component, type ErrorInfo, type ReactNode } from 'react'
import { reportLocalError, showLocalErrors } from '@/core/log/errorJournal'
import { rememberCrash } from '@/core/log/lastCrash'
import { Icon } from '@/look/icons/Icon'
import { useReportSending } from '@/settings/reports/useReportSending'
import './crash.css'

interface Crashed {
  error: Error | null
  /** For the report. */
  details: string
}

const crashDetails = ({ message, stack }: Error, componentStack: string | null | undefined): string =>
  [`Ошибка: ${message}`, '', 'Стек:', stack || '(нет)', '', 'Дерево компонентов:', componentStack || '(нет)'].join('\n')

/** When a screen fails while it is drawn, a restart takes the place of everything inside. */
export class ErrorBoundary extends Component<{ children: ReactNode }, Crashed> {
  override state: Crashed = { error: null, details: '' }

  static getDerivedStateFromError(error: unknown): Pick<Crashed, 'error'> {
    return { error: error instanceof Error ? error : new Error(String(error)) }
  }

  override componentDidCatch(error: Error, { componentStack }: ErrorInfo): void {
    reportLocalError('app', 'unexpected')
    console.error('[ErrorBoundary]', error, componentStack)
    rememberCrash(error, componentStack ?? '')
    this.setState({ details: crashDetails(error, componentStack) })
  }

  override render(): ReactNode {
    const { error, details } = this.state
    return error ? <RestartScreen message={error.message} details={details} /> : this.props.children
  }
}

/** Plain buttons in colours of its own: whatever failed may have been the look. */
const RestartScreen = ({ message, details }: { message: string; details: string }) => (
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
    <CrashReport message={message} details={details} />
  </main>
)

/** It loads with the page: this screen shows when files of the program don't come. */
function CrashReport({ message, details }: { message: string; details: string }) {
  const { send, sending, thanks, label, failure } = useReportSending({
    kind: 'crash',
    title: `Вылет: ${message || 'неизвестная ошибка'}`,
    getText: () => details || message || 'нет подробностей',
    withAppLog: true,
  })
  return (
    <>
      {!thanks && (
        <button type="button" disabled={sending} onClick={send}>
          {label}
        </button>
      )}
      <p role="status">{thanks ?? failure}</p>
    </>
  )
}
