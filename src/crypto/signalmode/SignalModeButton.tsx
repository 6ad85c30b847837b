import { useEffect, useState, useSyncExternalStore } from 'react'
import { log } from '@/core/log/logger'
import { requestGeneration } from '@/core/requestGeneration'
import { useSession } from '@/core/session/sessionStore'
import { onSignalChatModeChange, signalChatMode } from '@/crypto/signalmode/chatMode'
import { isSignalAvailable, pairKey, signalChatPair, signalShell } from '@/crypto/signalmode/signalShell'
import { Button } from '@/look/controls/Button'
import { Late } from '@/look/controls/Late'
import { inDialog } from '@/look/dialogs/inDialog'

/** Only the desktop has a choice, and its files beside it. */
const loadDialog = async () => (await import('@/crypto/signalmode/SignalModeDialog')).SignalModeDialog

/** The shell may still be starting when the chat opens. */
const SECOND_LOOK_MS = 1500

/** Whether the shell can encrypt for this account now. Asked again whenever that may have changed. */
function useSignalAvailable(account: string, dialogOpen: boolean): boolean {
  const [available, setAvailable] = useState(false)
  const conn = useSession((session) => session.conn)
  useEffect(() => {
    const requests = requestGeneration()
    const ask = () => {
      const isLatest = requests.begin()
      void isSignalAvailable(account).then((answer) => {
        if (isLatest()) setAvailable(answer)
      })
    }
    ask()
    const later = setTimeout(ask, SECOND_LOOK_MS)
    window.addEventListener('focus', ask)
    return () => {
      requests.retire()
      clearTimeout(later)
      window.removeEventListener('focus', ask)
    }
  }, [account, conn, dialogOpen])
  return available
}

interface SignalModeProps {
  account: string
  peer: string
}

/** Shows and changes how the chat's new messages are encrypted, where there is a choice. */
function SignalModeButton({ account, peer }: SignalModeProps) {
  const [open, setOpen] = useState(false)
  const available = useSignalAvailable(account, open)
  const mode = useSyncExternalStore(onSignalChatModeChange, () => signalChatMode(account, peer))
  const close = () => setOpen(false)
  // A chat that uses the mode keeps the way back, whatever became of the shell.
  if (!available && mode !== 'signal') return null
  return (
    <>
      <Button
        kind="plain"
        title="Шифрование новых сообщений в этом диалоге"
        aria-label="Шифрование диалога"
        aria-pressed={mode === 'signal'}
        onClick={() => setOpen(true)}
      >
        {mode === 'signal' ? 'Signal' : 'OMEMO'}
      </Button>
      {open && (
        <Late
          load={loadDialog}
          props={{ account, peer, mode, bridge: available ? signalShell() : undefined, onClose: close }}
          onFailure={(error) => log.warn('omemo', 'Signal mode dialog did not load', error)}
          frame={inDialog({ title: 'Шифрование диалога', onClose: close })}
        />
      )}
    </>
  )
}

/** Chooses the way of encryption, where there is a choice. */
export function SignalModeSlot({ account, peer }: SignalModeProps) {
  const pair = signalChatPair(account, peer)
  return pair && <SignalModeButton key={pairKey(pair)} {...pair} />
}
