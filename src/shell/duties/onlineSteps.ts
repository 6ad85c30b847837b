import { askPersistentStorage } from '@/core/platform/persistentStorage'
import { unlockAudio } from '@/core/notify/soundContext'
import { useSession } from '@/core/session/sessionStore'
import { ensureNotifyPermission } from '@/xmpp/notify/desktopNotification'
import { installPushWake } from '@/xmpp/session/connect'

/** Sound may only start after a gesture, and the system may take that right back at any time. */
function unlockAudioOnGestures(): () => void {
  const unlock = () => void unlockAudio()
  unlock()
  window.addEventListener('pointerdown', unlock)
  window.addEventListener('keydown', unlock)
  return () => {
    window.removeEventListener('pointerdown', unlock)
    window.removeEventListener('keydown', unlock)
  }
}

/** What the device has to allow, asked for each time the connection comes online. */
export function prepareDeviceWhenOnline(): () => void {
  let leave: (() => void) | undefined
  const follow = ({ conn }: { conn: string }) => {
    if ((conn === 'online') === Boolean(leave)) return
    leave?.()
    leave = undefined
    if (conn !== 'online') return
    leave = unlockAudioOnGestures()
    installPushWake()
    void ensureNotifyPermission()
    void askPersistentStorage()
  }
  follow(useSession.getState())
  const unwatch = useSession.subscribe(follow)
  return () => {
    unwatch()
    leave?.()
  }
}
