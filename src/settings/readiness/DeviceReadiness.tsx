import { useEffect, useRef, useState } from 'react'
import { Button } from '@/look/controls/Button'
import { Card } from '@/look/controls/Card'
import { SettingRow } from '@/look/controls/SettingRow'
import { Icon } from '@/look/icons/Icon'
import { openAppSettings, runPermissionAction } from '@/settings/readiness/permissionActions'
import {
  type PermissionReport,
  type PermissionRow,
  rowsNeedingAttention,
  watchReadiness,
} from '@/settings/readiness/permissionReport'
import {
  permissionActionLabel,
  permissionGuidance,
  permissionStateText,
  permissionTexts,
  PLATFORM_NOTES,
} from '@/settings/readiness/permissionTexts'
import './readiness.css'

const ANDROID_GUIDANCE =
  'Не удалось открыть системный запрос. Откройте настройки телефона → Приложения → Tremzor → Разрешения. Затем вернитесь в приложение.'

/** Which permissions the program has, and the way to those that it lacks. */
export function DeviceReadiness() {
  const [report, setReport] = useState<PermissionReport>()
  const [busy, setBusy] = useState<string>()
  const [guidance, setGuidance] = useState<string | null>(null)
  const watching = useRef<ReturnType<typeof watchReadiness>>(undefined)
  useEffect(() => {
    const watch = (watching.current = watchReadiness(setReport))
    return () => watch.stop()
  }, [])
  if (!report) return null

  const { platform, rows } = report
  const act = async (key: string, action: () => Promise<string | null | void>, fallback: string) => {
    if (busy) return
    setBusy(key)
    setGuidance(null)
    try {
      setGuidance((await action()) ?? null)
    } catch {
      setGuidance(platform === 'android' ? ANDROID_GUIDANCE : fallback)
    }
    setBusy(undefined)
    watching.current?.refresh()
  }
  const missing = rowsNeedingAttention(report).length
  return (
    <Card title="Разрешения" aria-busy={busy !== undefined}>
      <p className="readiness-note" role="status">
        {missing === 0
          ? 'Все основные доступы разрешены'
          : `${rows.length - missing} из ${rows.length} разрешений подтверждено · ${missing} требуют внимания`}
      </p>
      <p className="readiness-note">
        Доступы нужны для соответствующих функций. Переписка работает без микрофона и камеры.
      </p>
      {rows.map((row) => (
        <Permission
          key={row.key}
          row={row}
          label={busy === row.key ? 'Открываем…' : permissionActionLabel(report, row)}
          disabled={busy !== undefined}
          onAct={() => void act(row.key, () => runPermissionAction(report, row), permissionGuidance(platform, row.key))}
        />
      ))}
      {guidance && <p role="status">{guidance}</p>}
      <p className="readiness-note">{PLATFORM_NOTES[platform]}</p>
      <div className="readiness-actions">
        <Button
          small
          icon="refresh"
          disabled={busy !== undefined}
          onClick={() => {
            setGuidance(null)
            watching.current?.refresh()
          }}
        >
          Проверить снова
        </Button>
        {platform === 'android' && (
          <Button
            small
            disabled={busy !== undefined}
            onClick={() => void act('settings', openAppSettings, ANDROID_GUIDANCE)}
          >
            Настройки приложения
          </Button>
        )}
      </div>
    </Card>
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
  const granted = row.state === 'granted'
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
