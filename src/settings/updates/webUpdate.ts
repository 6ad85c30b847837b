import { errorText } from '@/core/errorText'
import { log } from '@/core/log/logger'
import { closeWorkerNotices } from '@/core/notify/systemNotice'
import { signal } from '@/core/signal'
import { isPageBusy } from '@/settings/status/installCountdown'

/* A new version of the web page comes through its service worker. Shells bring their own updates. */

const SCRIPT = 'sw.js'
const INSTALL_LIMIT_MS = 15_000
const LOOK_AGAIN_MS = 5000

let waitingWorker: ServiceWorker | null = null
let registered = false
const listeners = signal()

const workers = (): ServiceWorkerContainer | undefined =>
  'serviceWorker' in navigator ? navigator.serviceWorker : undefined

/** Whoever opens the page after a release has its files already, though their worker still waits or only comes. */
async function isServedAnew(): Promise<boolean> {
  try {
    const program = document.querySelector('script[type=module][src]')?.getAttribute('src') // its name changes with its contents
    const page = await fetch('./', { cache: 'no-store' })
    return !page.ok || !program || !(await page.text()).includes(program)
  } catch {
    return true // another worker came, so another version is likely
  }
}

/** A worker that isn't news goes on waiting: if it took over, all open tabs would load anew. */
async function noteWaiting(worker: ServiceWorker): Promise<void> {
  const news = (await isServedAnew()) ? worker : null
  if (news === waitingWorker) return
  waitingWorker = news
  listeners.tell()
}

/** Whether a new version of the page is ready to take over. */
export const hasWebUpdate = (): boolean => waitingWorker !== null

export const onWebUpdate = listeners.subscribe

/** The page then loads anew. */
export function applyWebUpdate(): void {
  waitingWorker?.postMessage('skipWaiting')
  // At its first visit no worker has the page, so it wouldn't hear of the change.
  if (waitingWorker && !workers()?.controller) location.reload()
}

function followInstalling({ installing: worker, active }: ServiceWorkerRegistration): void {
  worker?.addEventListener('statechange', () => {
    if (worker.state !== 'installed') return
    if (active) void noteWaiting(worker)
    else worker.postMessage('skipWaiting') // the first one: nothing older runs
  })
}

/** Another tab may have asked for the new version, while the user talks in this one. */
function reloadOnceFree(): void {
  if (isPageBusy()) setTimeout(reloadOnceFree, LOOK_AGAIN_MS)
  else location.reload()
}

export async function initWebServiceWorker(): Promise<void> {
  const container = workers()
  if (!__WEB_SHELL__ || !container || registered) return
  registered = true
  // A page that had no worker yet shows the newest version already.
  let controlled = Boolean(container.controller)
  container.addEventListener('controllerchange', () => {
    if (controlled) reloadOnceFree()
    controlled = true
  })
  const closePushes = () => document.visibilityState === 'visible' && void closeWorkerNotices('message')
  document.addEventListener('visibilitychange', closePushes)
  closePushes()
  try {
    const registration = (await container.register(SCRIPT)) as ServiceWorkerRegistration | undefined
    if (!registration) return // browsers may refuse workers without saying so
    if (registration.waiting) void noteWaiting(registration.waiting)
    followInstalling(registration)
    registration.addEventListener('updatefound', () => followInstalling(registration))
    log.info('app', 'service worker registered')
  } catch (error) {
    log.warn('app', 'sw register failed', error)
  }
}

function waitWorkerInstalled(worker: ServiceWorker): Promise<void> {
  return new Promise((resolve, reject) => {
    const limit = setTimeout(
      () => reject(new Error('Проверка новой версии страницы заняла слишком много времени')),
      INSTALL_LIMIT_MS,
    )
    const look = () => {
      if (worker.state === 'redundant') reject(new Error('Не удалось подготовить новую версию страницы'))
      else if (['installed', 'activating', 'activated'].includes(worker.state)) resolve()
      else return
      clearTimeout(limit)
      worker.removeEventListener('statechange', look)
    }
    worker.addEventListener('statechange', look)
    look()
  })
}

interface WebUpdateCheck {
  ok: boolean
  available: boolean
  error?: string
}

export async function checkWebUpdate(): Promise<WebUpdateCheck> {
  const container = workers()
  if (!__WEB_SHELL__) return { ok: false, available: false, error: 'не веб' }
  if (!container) return { ok: false, available: false, error: 'браузер без service worker' }
  try {
    await initWebServiceWorker()
    const registration = (await container.getRegistration()) ?? (await container.register(SCRIPT))
    await registration.update()
    if (!registration.waiting && registration.installing) await waitWorkerInstalled(registration.installing)
    const { waiting } = registration
    if (waiting && registration.active) await noteWaiting(waiting)
    return { ok: true, available: hasWebUpdate() }
  } catch (error) {
    return { ok: false, available: false, error: errorText(error) }
  }
}
