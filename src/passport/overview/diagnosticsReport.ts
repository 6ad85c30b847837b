import type { SelfCheckRow } from '@/settings/check/checkRow'
import { formatSelfCheck } from '@/settings/check/selfCheck'
import type { ConnectionStatus } from '@/settings/status/connectionStatus'
import type { StatusJournalEntry } from '@/settings/status/statusJournal'
import { describeStatus } from '@/settings/status/statusTexts'

const timeFormat = new Intl.DateTimeFormat('ru-RU', {
  day: 'numeric',
  month: 'short',
  hour: '2-digit',
  minute: '2-digit',
  second: '2-digit',
})

export const formatDiagnosticsTime = (ms: number): string => timeFormat.format(ms)

export const withCount = ({ text, count }: StatusJournalEntry): string => (count > 1 ? `${text} ×${count}` : text)

/** What the developers need to know about the connection and updates. */
export const diagnosticsReportText = (
  label: string,
  status: ConnectionStatus,
  journal: readonly StatusJournalEntry[],
  rows?: readonly SelfCheckRow[],
): string =>
  [
    `Статус: ${label}`,
    describeStatus(status),
    '',
    'Журнал:',
    ...journal.map((entry) => `${new Date(entry.at).toISOString()} [${entry.kind}] ${withCount(entry)}`),
    ...(rows ? ['', formatSelfCheck(rows)] : []),
  ].join('\n')
