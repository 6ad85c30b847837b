import { useState } from 'react'
import { Button } from '@/look/controls/Button'
import { Disclosure } from '@/look/controls/Disclosure'
import { IconButton } from '@/look/controls/IconButton'
import { Icon } from '@/look/icons/Icon'
import { dismissReadiness, readinessDismissed } from '@/settings/readiness/dismissal'
import { PermissionList, readinessSummary } from '@/settings/readiness/PermissionList'
import { rowsNeedingAttention } from '@/settings/readiness/permissionReport'
import { useReadiness } from '@/settings/readiness/useReadiness'

interface ReminderProps {
  atLogin: boolean
  onDismiss: () => void
}

/** Reminds of missing permissions at the start, until the user has seen it. It takes neither the focus nor the form. */
export function StartupReadiness({ atLogin }: Pick<ReminderProps, 'atLogin'>) {
  const [dismissed, setDismissed] = useState(readinessDismissed)
  const dismiss = () => {
    dismissReadiness()
    setDismissed(true)
  }
  return dismissed ? null : <Reminder atLogin={atLogin} onDismiss={dismiss} />
}

/** Asks the device as long as it is there. */
function Reminder({ atLogin, onDismiss }: ReminderProps) {
  const readiness = useReadiness()
  const { report, busy } = readiness
  if (!report || report.platform === 'web' || rowsNeedingAttention(report).length === 0) return null
  return (
    <aside
      className={`readiness-reminder${atLogin ? ' readiness-at-login' : ''}`}
      aria-label="Разрешения устройства"
      aria-busy={busy !== undefined}
    >
      <header>
        <Icon name="shield" size={20} />
        <div>
          <small>Подготовим Tremzor</small>
          <h2>Настройка устройства</h2>
        </div>
        <IconButton icon="close" label="Закрыть напоминание" onClick={onDismiss} />
      </header>
      <p className="ui-hint" role="status">
        {readinessSummary(report)}
      </p>
      <Disclosure title="Что разрешить">
        <div className="readiness-list">
          <PermissionList readiness={{ ...readiness, report }} />
        </div>
        <p className="ui-hint">Разрешения не снимают сетевые ограничения. Подключение проверяется отдельно.</p>
      </Disclosure>
      <Button small onClick={onDismiss}>
        Понятно
      </Button>
    </aside>
  )
}
