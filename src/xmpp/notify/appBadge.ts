import { appConfig } from '@/core/config'

interface BadgeNavigator {
  setAppBadge?(count: number): Promise<void>
  clearAppBadge?(): Promise<void>
}

/** Shows how many messages are unread, on the program's icon and in the window's title. */
export function setAppBadge(count: number): void {
  if (typeof document === 'undefined') return
  const host = navigator as BadgeNavigator
  const shown = count > 0 ? host.setAppBadge?.(count) : host.clearAppBadge?.()
  shown?.catch(() => {}) // a platform without badges
  const title = count > 0 ? `(${count > 99 ? '99+' : count}) ${appConfig.appName}` : appConfig.appName
  if (document.title !== title) document.title = title
}
