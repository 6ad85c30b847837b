import { errorText } from '@/core/errorText'
import { useStatusStore } from '@/settings/status/statusStore'
import { apkRetryDelay } from '@/settings/updates/retryDelay'
import { hasWebUpdate, initWebServiceWorker, onWebUpdate } from '@/settings/updates/webUpdate'

const HOUR_MS = 3_600_000
const HURRY_MS = 5000

/** Asks for a new version of the web page every hour. The answer ends that. Shells update themselves. */
export function startWebUpdatePolling(): () => void {
  if (!__WEB_SHELL__) return () => {}
  void initWebServiceWorker()
  const { note, setWebUpdate } = useStatusStore.getState()
  const tell = () => setWebUpdate(hasWebUpdate())
  tell()
  const stopListening = onWebUpdate(tell)
  if (!('serviceWorker' in navigator)) return stopListening

  let failures = 0
  let timer: ReturnType<typeof setTimeout> | undefined
  let stopped = false
  const arm = (ms: number) => {
    clearTimeout(timer)
    if (!stopped) timer = setTimeout(() => void check(), ms)
  }
  const check = async () => {
    try {
      await (await navigator.serviceWorker.getRegistration())?.update()
      if (failures > 0) note('update', 'Проверка новой версии страницы снова проходит')
      failures = 0
      arm(HOUR_MS * (1 + Math.random() * 0.1))
    } catch (error) {
      if (failures === 0) note('update', `Не удалось проверить новую версию страницы: ${errorText(error)}`)
      arm(apkRetryDelay(failures++))
    }
  }
  const hurry = () => {
    if (failures > 0 && document.visibilityState === 'visible') arm(Math.random() * HURRY_MS)
  }
  arm(HOUR_MS * (1 + Math.random() * 0.1))
  window.addEventListener('online', hurry)
  document.addEventListener('visibilitychange', hurry)
  return () => {
    stopped = true
    stopListening()
    clearTimeout(timer)
    window.removeEventListener('online', hurry)
    document.removeEventListener('visibilitychange', hurry)
  }
}
