import { PARTLY_LOADED } from '@/core/partMissing'
import { Button } from '@/look/controls/Button'
import { BootSplash } from '@/look/splash/BootSplash'

/** Covers the window while the program loads. The files may still come when they are overdue. */
export function LoadingSplash({ overdue }: { overdue: boolean }) {
  if (!overdue) return <BootSplash status="Загрузка…" />
  return <BootSplash status={PARTLY_LOADED} action={<Button onClick={() => location.reload()}>Перезапустить</Button>} />
}
