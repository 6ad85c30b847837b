/*
 * Shows nothing until there is a permission report, then a card with a summary and the list, which
 * gets the checked report in place of the one that may be missing.
 */
import { Card } from '@/look/controls/Card'
import { PermissionList, readinessSummary } from '@/settings/readiness/PermissionList'
import { useReadiness } from '@/settings/readiness/useReadiness'

/** The permissions in the settings. */
export function DeviceReadiness() {
  const readiness = useReadiness()
  const { report, busy } = readiness
  if (!report) return null
  return (
    <Card title="Разрешения" aria-busy={busy !== undefined}>
      <p className="ui-hint" role="status">
        {readinessSummary(report)}
      </p>
      <PermissionList readiness={{ ...readiness, report }} />
    </Card>
  )
}
