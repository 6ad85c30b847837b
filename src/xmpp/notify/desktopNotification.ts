import { log } from '@/core/log/logger'
import { showSystemNotice } from '@/core/notify/systemNotice'
import { platformBridge } from '@/core/platform/bridgeTypes'
import { useSettings } from '@/core/settings/settingsStore'

export const notificationsEnabled = (): boolean => useSettings.getState().showNotifications

/** The shell knows better than the page whether its window is in front. */
export async function isWindowFocused(): Promise<boolean> {
  if (typeof document !== 'undefined' && document.hasFocus()) return true
  try {
    return (await platformBridge()?.windowIsFocused?.()) === true
  } catch {
    return false
  }
}

/** Stopping always goes through; starting doesn't while notifications are off, unless forced. */
export function flashWindow(on = true, { force = false } = {}): void {
  if (!on || force || notificationsEnabled()) platformBridge()?.windowFlash?.(on)
}

let permissionAsked = false

/** Browsers only allow the question after a press. If it can't be asked now, the next press may do. */
export async function ensureNotifyPermission(): Promise<boolean> {
  if (typeof Notification === 'undefined') return false
  if (Notification.permission === 'granted') return true
  if (Notification.permission === 'denied' || permissionAsked || navigator.userActivation?.isActive === false)
    return false
  permissionAsked = true
  try {
    const answer = await Notification.requestPermission()
    log.info('ui', 'notification permission', { answer })
    return answer === 'granted'
  } catch (error) {
    log.warn('ui', 'notification permission failed', { error })
    return false
  }
}

interface NotificationRequest {
  title: string
  body: string
  peerJid?: string
  tag?: string
  /** Shows it although notifications are switched off. */
  force?: boolean
  /** Only changes what the notice of that tag says. */
  quiet?: boolean
}

async function notifyThroughShell({ title, body, peerJid, quiet }: NotificationRequest): Promise<void> {
  if (quiet) return // the shell only adds one
  try {
    await platformBridge()?.notifyShow?.({ title, body, peerJid })
  } catch (error) {
    log.warn('ui', 'main notify failed', { error })
  }
}

/** The answer takes it away again, where the shell didn't make it. */
export async function showDesktopNotification(
  request: NotificationRequest,
  onOpen?: (peerJid?: string) => void,
): Promise<(() => void) | undefined> {
  const allowed = () => request.force === true || notificationsEnabled()
  if (!allowed()) {
    log.debug('ui', 'desktop notify suppressed (settings off)')
    return undefined
  }
  if (!(await ensureNotifyPermission())) {
    if (allowed()) await notifyThroughShell(request)
    return undefined
  }
  if (!allowed()) {
    log.debug('ui', 'notify aborted after permission (settings off)')
    return undefined
  }
  const { title, body, peerJid } = request
  try {
    const options = { body: body.slice(0, 180), tag: request.tag ?? peerJid ?? 'tremzorchat', silent: true }
    const close = await showSystemNotice(title, { ...options, renotify: !request.quiet } as NotificationOptions, () => {
      window.focus()
      platformBridge()?.windowFocus?.()
      onOpen?.(peerJid)
    })
    log.debug('ui', 'desktop notification shown')
    return close
  } catch (error) {
    log.warn('ui', 'Notification() failed', { error })
    if (allowed()) await notifyThroughShell(request)
    return undefined
  }
}
