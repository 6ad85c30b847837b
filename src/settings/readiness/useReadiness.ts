import { useEffect, useRef, useState } from 'react'
import { openAppSettings, runPermissionAction } from '@/settings/readiness/permissionActions'
import { type PermissionReport, type PermissionRow, watchReadiness } from '@/settings/readiness/permissionReport'
import { permissionGuidance } from '@/settings/readiness/permissionTexts'

const ANDROID_GUIDANCE =
  'Не удалось открыть системный запрос. Откройте настройки телефона → Приложения → Tremzor → Разрешения. Затем вернитесь в приложение.'

/** The permissions of the device, and what the user does about them. */
export function useReadiness() {
  const [report, setReport] = useState<PermissionReport>()
  const [busy, setBusy] = useState<string>()
  const [guidance, setGuidance] = useState<string | null>(null)
  const watching = useRef<ReturnType<typeof watchReadiness>>(undefined)
  useEffect(() => {
    const watch = (watching.current = watchReadiness(setReport))
    return () => watch.stop()
  }, [])

  const act = async (key: string, action: () => Promise<string | null | void>, fallback: string) => {
    if (busy) return
    setBusy(key)
    setGuidance(null)
    try {
      setGuidance((await action()) ?? null)
    } catch {
      setGuidance(report?.platform === 'android' ? ANDROID_GUIDANCE : fallback)
    }
    setBusy(undefined)
    watching.current?.refresh()
  }
  return {
    report,
    /** The permission that is being asked for. */
    busy,
    guidance,
    ask(row: PermissionRow) {
      if (report)
        void act(row.key, () => runPermissionAction(report, row), permissionGuidance(report.platform, row.key))
    },
    openSettings: () => void act('settings', openAppSettings, ANDROID_GUIDANCE),
    refresh() {
      setGuidance(null)
      watching.current?.refresh()
    },
  }
}

export type Readiness = ReturnType<typeof useReadiness> & { report: PermissionReport }
