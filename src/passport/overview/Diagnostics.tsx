import { useRef, useState } from 'react'
import { errorText } from '@/core/errorText'
import { showLocalErrors } from '@/core/log/errorJournal'
import { bringIntoView } from '@/look/controls/bringIntoView'
import { Button } from '@/look/controls/Button'
import { Card } from '@/look/controls/Card'
import { Chip } from '@/look/controls/Chip'
import { diagnosticsReportText, formatDiagnosticsTime, withCount } from '@/passport/overview/diagnosticsReport'
import { SELF_CHECK_MARKS, type SelfCheckRow } from '@/settings/check/checkRow'
import { runSelfCheck } from '@/settings/check/selfCheck'
import { reportBody } from '@/settings/reports/reportBody'
import { SendToDevelopersButton } from '@/settings/reports/SendToDevelopersButton'
import { CheckLines } from '@/settings/sections/CheckLines'
import type { ConnectionStatus } from '@/settings/status/connectionStatus'
import { useStatusStore } from '@/settings/status/statusStore'
import { describeStatus } from '@/settings/status/statusTexts'

const { note } = useStatusStore.getState()

function Journal() {
  const journal = useStatusStore((status) => status.journal)
  if (journal.length === 0) return <p>Событий пока нет</p>
  return (
    <ul className="passport-journal" aria-label="Журнал событий">
      {journal.toReversed().map((entry, index) => (
        <li key={journal.length - index} data-kind={entry.kind}>
          <time dateTime={new Date(entry.at).toISOString()}>{formatDiagnosticsTime(entry.at)}</time>
          <span>{withCount(entry)}</span>
        </li>
      ))}
    </ul>
  )
}

const Results = ({ rows }: { rows: readonly SelfCheckRow[] }) => (
  <CheckLines
    label="Результаты проверки"
    lines={rows.map(({ name, level, detail, advice }) => ({
      level,
      mark: SELF_CHECK_MARKS[level],
      text: (
        <>
          <b>{name}</b> {detail}
        </>
      ),
      remark: level === 'ok' ? undefined : advice,
    }))}
  />
)

interface DiagnosticsProps {
  /** What it has found out stays while it is closed. */
  open: boolean
  status: ConnectionStatus
  label: string
}

/** What exactly is wrong, what happened before, and a report of both. */
export function Diagnostics({ open, status, label }: DiagnosticsProps) {
  const [tab, setTab] = useState<'check' | 'journal'>('check')
  const [running, setRunning] = useState(false)
  const [failed, setFailed] = useState(false)
  const [rows, setRows] = useState<readonly SelfCheckRow[]>()
  const [report, setReport] = useState<string>()
  const runs = useRef(false)

  const runConnectionCheck = async () => {
    if (runs.current) return
    runs.current = true
    setTab('check')
    setRunning(true)
    setFailed(false)
    setRows(undefined)
    try {
      const found = await runSelfCheck()
      setRows(found)
      const [bad, warn] = (['bad', 'warn'] as const).map((level) => found.filter((row) => row.level === level).length)
      note('check', bad || warn ? `Проверка: плохо ${bad}, внимание ${warn}` : 'Проверка: всё в порядке')
    } catch (error) {
      setFailed(true)
      note('check', `Проверка не прошла: ${errorText(error)}`)
    }
    runs.current = false
    setRunning(false)
  }
  const reportText = () =>
    reportBody(diagnosticsReportText(label, status, useStatusStore.getState().journal, rows), true)

  if (!open) return null
  return (
    <Card ref={bringIntoView} aria-label="Диагностика">
      <div className="passport-line">
        <div className="ui-buttons" role="group" aria-label="Раздел диагностики">
          <Chip selected={tab === 'check'} onClick={() => setTab('check')}>
            Проверка
          </Chip>
          <Chip selected={tab === 'journal'} onClick={() => setTab('journal')}>
            Журнал
          </Chip>
          <Chip aria-haspopup="dialog" onClick={() => showLocalErrors('passport')}>
            Ошибки
          </Chip>
        </div>
        <Button small busy={running} onClick={() => void runConnectionCheck()}>
          {running ? 'Проверяем связь…' : 'Проверить связь'}
        </Button>
      </div>
      {tab === 'journal' ? (
        <Journal />
      ) : (
        <>
          <p>{describeStatus(status)}</p>
          {failed && <p role="status">Проверка не завершилась. Попробуйте ещё раз.</p>}
          {rows && <Results rows={rows} />}
        </>
      )}
      <Button
        small
        kind="plain"
        icon="notes"
        className="passport-start"
        aria-expanded={report !== undefined}
        onClick={() => setReport(report === undefined ? reportText() : undefined)}
      >
        Отчёт для разработчиков
      </Button>
      {report !== undefined && (
        <>
          <pre className="passport-report" aria-label="Текст отчёта" tabIndex={0}>
            {report}
          </pre>
          <SendToDevelopersButton kind="app" title="Паспорт: состояние приложения" getText={() => report} />
        </>
      )}
    </Card>
  )
}
