import { useLayoutEffect, useRef } from 'react'
import { callPerson, loadCallEngine } from '@/calls/engineDoor'
import { useCallView } from '@/callui/callView'
import { userErrorText } from '@/core/errorText'
import { sameBareJid } from '@/core/jid'
import { showToast } from '@/core/notify/toast'
import { IconButton } from '@/look/controls/IconButton'
import { useBusy } from '@/look/controls/useBusy'

/** So long after a call no press begins another: it was meant to hang up, also that of slow hands. */
const CALL_AGAIN_MS = 2500

const controller = async () => (await loadCallEngine()).callController

/** In the header of a chat with a person: calls, or leads back to the call that goes on. */
export function ChatCallButtons({ peer }: { peer: string }) {
  const going = useCallView(
    ({ call }) => call !== null && sameBareJid(call.peerJid, peer) && call.state !== 'ended' && call.state !== 'failed',
  )
  const minimized = useCallView((view) => view.minimized)
  const [busy, watch] = useBusy()
  const endedAt = useRef(-CALL_AGAIN_MS)
  const isBar = going && minimized // in full view nobody hangs up here
  useLayoutEffect(() => {
    if (!isBar) return undefined
    return () => void (endedAt.current = performance.now())
  }, [isBar])

  const call = async () => {
    if (busy || performance.now() - endedAt.current < CALL_AGAIN_MS) return
    await watch(callPerson(peer)).catch((error: unknown) => showToast(userErrorText(error)))
  }
  return (
    <>
      {isBar && (
        <IconButton
          icon="phone"
          label="Вернуться к звонку"
          aria-pressed
          onClick={() => void controller().then((calls) => calls.setMinimized(false))}
        />
      )}
      {/* One button, never disabled: the focus stays on it. */}
      <IconButton
        icon={going ? 'phone-down' : 'phone'}
        label={going ? 'Положить трубку' : 'Позвонить'}
        danger={going}
        className={going ? 'ui-unasked' : undefined}
        aria-disabled={busy && !going}
        onClick={() => void (going ? controller().then((calls) => calls.hangup()) : call())}
      />
    </>
  )
}
