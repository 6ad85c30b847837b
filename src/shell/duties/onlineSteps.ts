import { askPersistentStorage } from '@/core/platform/persistentStorage'
import { unlockAudio } from '@/core/notify/soundContext'
import { useSession } from '@/core/session/sessionStore'
import { beginPushAgain } from '@/settings/push/pushContext'
import { ensureNotifyPermission } from '@/xmpp/notify/desktopNotification'
import { installPushWake } from '@/xmpp/session/connect'

async function askForNotifications(): Promise<void> {
  if (typeof Notification === 'undefined' || Notification.permission !== 'default') return
  if (await ensureNotifyPermission()) beginPushAgain() // not every browser tells of the answer
}

/**
 * Sound may only start after a gesture, and the system may take that right back at any time. The question about
 * notifications waits for one, too.
 */
function followGestures(): () => void {
  const unlock = () => void unlockAudio()
  unlock()
  const listening = new AbortController()
  const asking = new AbortController()
  // Once: each look at the permission holds the page up until the browser answers, and keys come quickly.
  const ask = () => {
    if (navigator.userActivation?.isActive === false) return
    asking.abort()
    void askForNotifications()
  }
  for (const event of ['pointerdown', 'keydown']) window.addEventListener(event, unlock, listening)
  for (const event of ['click', 'keydown']) window.addEventListener(event, ask, asking)
  return () => {
    listening.abort()
    asking.abort()
  }
}

/** What the device has to allow, asked for each time the connection comes online. */
export function prepareDeviceWhenOnline(): void {
  let leave: (() => void) | undefined
  const follow = ({ conn }: { conn: string }) => {
    if ((conn === 'online') === Boolean(leave)) return
    leave?.()
    leave = undefined
    if (conn !== 'online') return
    leave = followGestures()
    installPushWake()
    void askPersistentStorage()
  }
  follow(useSession.getState())
  useSession.subscribe(follow)
}
