/*
 * Draws a permission report as a list, one row for each permission, with buttons that hand the
 * work back to the `readiness` object passed in. Nothing is kept here: what is granted, which
 * request is running and what guidance to show all come from that object, and a click calls its
 * `ask`, `refresh` or `openSettings`. The summary is a separate function, so it can stand outside
 * the list.
 */
import { countOf } from '@/core/countOf'
import { Button } from '@/look/controls/Button'
import { SettingRow } from '@/look/controls/SettingRow'
import { Icon } from '@/look/icons/Icon'
import { type PermissionReport, type PermissionRow, rowsNeedingAttention } from '@/settings/readiness/permissionReport'
import {
  permissionActionLabel,
  permissionStateText,
  permissionTexts,
  PLATFORM_NOTES,
} from '@/settings/readiness/permissionTexts'
import type { Readiness } from '@/settings/readiness/useReadiness'
import './readiness.css'

export function readinessSummary(report: PermissionReport): string {
  const [all, missing] = [report.rows.length, rowsNeedingAttention(report).length]
  // With 5 rows of which 2 need attention, the text below counts 3 of 5 as confirmed.
  if (missing === 0) return 'Все основные доступы разрешены'
  return `${all - missing} из ${all} разрешений подтверждено · ${countOf(missing, 'требует', 'требуют', 'требуют')} внимания`
}

/** Which permissions the program has, and the way to those that it lacks. */
export function PermissionList({ readiness }: { readiness: Readiness }) {
  // `busy` has two uses: the row whose key it equals shows that it is being opened, and any value
  // but undefined disables all buttons, so a second request can't be started from here meanwhile.
  const { report, busy, guidance } = readiness
  return (
    <>
      <p className="ui-hint">Доступы нужны для соответствующих функций. Переписка работает без микрофона и камеры.</p>
      {report.rows.map((row) => (
        <Permission
          key={row.key}
          row={row}
          label={busy === row.key ? 'Открываем…' : permissionActionLabel(report, row)}
          disabled={busy !== undefined}
          onAct={() => readiness.ask(row)}
        />
      ))}
      {guidance && <p role="status">{guidance}</p>}
      <p className="ui-hint">{PLATFORM_NOTES[report.platform]}</p>
      <div className="ui-buttons">
        <Button small icon="refresh" disabled={busy !== undefined} onClick={() => readiness.refresh()}>
          Проверить снова
        </Button>
        {report.platform === 'android' && (
          <Button small disabled={busy !== undefined} onClick={readiness.openSettings}>
            Настройки приложения
          </Button>
        )}
      </div>
    </>
  )
}

interface PermissionProps {
  row: PermissionRow
  label: string
  disabled: boolean
  onAct: () => void
}

function Permission({ row, label, disabled, onAct }: PermissionProps) {
  const { title, detail, consequence } = permissionTexts[row.key]
  // Anything but 'granted' gets the warning, the consequence and a button, so an unknown state is
  // treated as missing.
  const granted = row.state === 'granted'
  // Ends in a space because the consequence follows directly in the hint.
  const doubt = row.state === 'unknown' ? 'Статус неизвестен: проверьте настройки. ' : ''
  return (
    <SettingRow
      title={
        <span className={granted ? 'readiness-granted' : 'readiness-missing'}>
          <Icon name={granted ? 'check' : 'warning'} size={16} />
          {title} <small>{permissionStateText(row)}</small>
        </span>
      }
      hint={granted ? detail : `${detail} ${doubt}${consequence}`}
    >
      {!granted && (
        <Button small icon="settings-gear" disabled={disabled} aria-label={`${label}: ${title}`} onClick={onAct}>
          {label}
        </Button>
      )}
    </SettingRow>
  )
}
