import { useEffect, useState, useSyncExternalStore } from 'react'
import { requestGeneration } from '@/core/requestGeneration'
import { useSession } from '@/core/session/sessionStore'
import { onSignalChatModeChange, signalChatMode } from '@/crypto/signalmode/dialogMode'
import { SignalModeDialog } from '@/crypto/signalmode/SignalModeDialog'
import { isSignalAvailable, pairKey, signalChatPair, signalShell } from '@/crypto/signalmode/signalShell'
import { Button } from '@/look/controls/Button'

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

/** Shows and changes how the dialog's new texts are encrypted, where there is a choice. */
function SignalModeButton({ account, peer }: SignalModeProps) {
  const [open, setOpen] = useState(false)
  const available = useSignalAvailable(account, open)
  const mode = useSyncExternalStore(onSignalChatModeChange, () => signalChatMode(account, peer))
  // A dialog that uses the mode keeps the way back, whatever became of the shell.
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
        <SignalModeDialog
          account={account}
          peer={peer}
          mode={mode}
          bridge={available ? signalShell() : undefined}
          onClose={() => setOpen(false)}
        />
      )}
    </>
  )
}

export function SignalModeSlot({ account, peer }: SignalModeProps) {
  const pair = signalChatPair(account, peer)
  return pair && <SignalModeButton key={pairKey(pair)} {...pair} />
}
