import type { CallSession } from '@/calls/lifecycle/callSession'
import { chatName } from '@/core/chatprefs/chatName'
import { playCallSound, stopCallSound } from '@/core/notify/sounds'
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

function startRinging({ id, peerJid }: CallSession): () => void {
  playCallSound()
  const timer = setInterval(playCallSound, RING_AGAIN_MS) // the browser may allow it only after a press
  const notice = showDesktopNotification({
    title: 'Входящий звонок',
    body: isScreenShown() ? 'Пока виден ваш экран, имя скрыто.' : chatName(peerJid),
    peerJid,
    tag: TAG + id,
    force: true,
  })
  flashWindow(true, { force: true })
  return () => {
    clearInterval(timer)
    stopCallSound()
    void notice.then((close) => close?.())
  }
}
