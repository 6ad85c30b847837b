import { useState } from 'react'
import { loadCallEngine } from '@/calls/engineDoor'
import { useCallView } from '@/callui/callView'
import { errorText } from '@/core/errorText'
import { sameBareJid } from '@/core/jid'
import { showToast } from '@/core/notify/toast'
import { IconButton } from '@/look/controls/IconButton'

const controller = async () => (await loadCallEngine()).callController

/** In the header of a chat with a person: calls, or leads back to the call that goes on. */
export function ChatCallButtons({ peer }: { peer: string }) {
  const going = useCallView(
    ({ call }) => call !== null && sameBareJid(call.peerJid, peer) && call.state !== 'ended' && call.state !== 'failed',
  )
  const minimized = useCallView((view) => view.minimized)
  const [busy, setBusy] = useState(false)

  const call = async () => {
    setBusy(true)
    try {
      await (await controller()).startOutgoing(peer, ['audio'])
    } catch (error) {
      showToast(errorText(error))
    } finally {
      setBusy(false)
    }
  }
  if (!going) return <IconButton icon="phone" label="Позвонить" disabled={busy} onClick={() => void call()} />
  return (
    <>
      {minimized && (
        <IconButton
          icon="phone"
          label="Вернуться к звонку"
          aria-pressed
          onClick={() => void controller().then((calls) => calls.setMinimized(false))}
        />
      )}
      <IconButton
        icon="phone-down"
        label="Положить трубку"
        danger
        onClick={() => void controller().then((calls) => calls.hangup())}
      />
    </>
  )
}
