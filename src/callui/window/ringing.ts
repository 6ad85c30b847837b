import type { CallSession } from '@/calls/lifecycle/callSession'
import { chatName } from '@/core/chatprefs/chatName'
import { playCallSound, stopCallSound } from '@/core/notify/sounds'
import { detectPlatform } from '@/core/platform/detect'
import { wait } from '@/core/wait'
import { closeLeftNotices } from '@/core/notify/systemNotice'
import { flashWindow, showDesktopNotification } from '@/xmpp/notify/desktopNotification'
import { isScreenShown } from '@/xmpp/ports'

const RING_AGAIN_MS = 2000
const TAG = 'call-'

let ringing: { id: string; stop: () => void } | undefined

/** Rings for the call. Without one it is quiet. */
export function ring(call: CallSession | undefined): void {
  if (ringing?.id === call?.id) return
  ringing?.stop()
  ringing = call && { id: call.id, stop: startRinging(call) }
}

/** A phone's browser may have ended the page while it rang. */
export const closeLeftRings = (): Promise<void> => closeLeftNotices(TAG)

/** Browsers play nothing in a tab in which nobody has pressed anything: one that may play goes first. */
const MUTE_TAB_WAITS_MS = 1500

/** The same account may be open in several tabs: one of them sounds, and another one if that is closed meanwhile. */
function soundInOneTab(id: string): () => void {
  const over = new AbortController()
  const { signal } = over
  const sound = () => {
    playCallSound()
    const timer = setInterval(playCallSound, RING_AGAIN_MS) // the browser may allow it only after a press
    return new Promise<void>((end) => {
      signal.addEventListener('abort', () => {
        clearInterval(timer)
        stopCallSound()
        end()
      })
    })
  }
  const takeTurn = async (locks: LockManager) => {
    if (navigator.userActivation?.hasBeenActive === false) await wait(MUTE_TAB_WAITS_MS)
    await locks.request(`tremzor-ring:${id}`, { signal }, sound)
  }
  const { locks } = navigator as { locks?: LockManager }
  if (locks && detectPlatform() === 'web') takeTurn(locks).catch(() => (signal.aborted ? undefined : sound()))
  else void sound()
  return () => over.abort()
}

function startRinging({ id, peerJid }: CallSession): () => void {
  const silence = soundInOneTab(id)
  const notice = showDesktopNotification({
    title: 'Входящий звонок',
    body: isScreenShown() ? 'Пока виден ваш экран, имя скрыто.' : chatName(peerJid),
    peerJid,
    tag: TAG + id,
    force: true,
  })
  flashWindow(true, { force: true })
  return () => {
    silence()
    void notice.then((close) => close?.())
  }
}
