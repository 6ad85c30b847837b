import { useSyncExternalStore } from 'react'
import { getBackupGateAccount, onBackupGate, resolveBackupGate } from '@/crypto/backup/backupGate'
import { Button } from '@/look/controls/Button'
import { Dialog } from '@/look/dialogs/Dialog'

/** Asks where this device's keys come from, while encryption waits for the answer. */
export function NoKeyPrompt() {
  const account = useSyncExternalStore(onBackupGate, getBackupGateAccount)
  if (!account) return null
  return (
    <Dialog
      question
      title="Это устройство без ключа"
      label="Ключ шифрования"
      actions={
        <Button kind="filled" onClick={() => resolveBackupGate('new')}>
          Это новый аппарат
        </Button>
      }
    >
      <p>Если аппарат новый – так и скажите, заведём новый ключ. Пока не выберете, шифрованные сообщения не уйдут.</p>
    </Dialog>
  )
}
