import { type FormEvent, useEffect, useId, useState, useSyncExternalStore } from 'react'
import { showToast } from '@/core/notify/toast'
import { MIN_PASSWORD_LENGTH } from '@/crypto/backup/backupBlock'
import { getBackupGateAccount, isBackupGateOfFirst, onBackupGate, resolveBackupGate } from '@/crypto/backup/backupGate'
import { backupNotesMessage } from '@/crypto/backup/backupNotes'
import { BackupPasswordFields, OneDeviceOnly } from '@/crypto/backup/BackupPasswordFields'
import { readWhatCameMeanwhile } from '@/crypto/backup/replaceKeysInUse'
import { chooseBackup, restoreBackup } from '@/crypto/backup/restoreBackup'
import { init } from '@/crypto/manager/omemoManager'
import { Button } from '@/look/controls/Button'
import { Notice } from '@/look/controls/Notice'
import { Dialog } from '@/look/dialogs/Dialog'
import { keysErrorText } from '@/xmpp/client/keysElsewhere'

interface NoKeyPromptProps {
  /** It is closed, by an answer or because nobody waits for one any more. */
  onClosed: () => void
}

/** Asks where this device's keys come from, while encryption waits for the answer. */
export function NoKeyPrompt({ onClosed }: NoKeyPromptProps) {
  const account = useSyncExternalStore(onBackupGate, getBackupGateAccount)
  return account && <KeyChoice key={account} account={account} onClosed={onClosed} />
}

function KeyChoice({ account, onClosed }: NoKeyPromptProps & { account: string }) {
  useEffect(() => onClosed, [onClosed])
  const form = useId()
  const [isFirst] = useState(isBackupGateOfFirst)
  const [restoring, setRestoring] = useState(false)
  const [password, setPassword] = useState('')
  const [failure, setFailure] = useState('')
  const [busy, setBusy] = useState(false)

  async function restore(event: FormEvent): Promise<void> {
    event.preventDefault()
    setFailure('')
    setBusy(true)
    try {
      const notes = await restoreBackup(await chooseBackup(password))
      // The question may have timed out meanwhile: then nobody waits for the answer.
      if (getBackupGateAccount() === account) resolveBackupGate('restored')
      else {
        await init(account)
        readWhatCameMeanwhile()
      }
      const { text, ...options } = backupNotesMessage('Ключ восстановлен', notes)
      showToast(text, options)
    } catch (error) {
      setFailure(keysErrorText(error))
    } finally {
      setBusy(false)
    }
  }

  const choice = (
    <>
      <Button onClick={() => setRestoring(true)}>Восстановить из файла</Button>
      {/* Nearly everybody's answer; whoever errs can still restore his key later. */}
      <Button kind="filled" autoFocus onClick={() => resolveBackupGate('new')}>
        Это новый аппарат
      </Button>
    </>
  )
  const fileChoice = (
    <>
      <Button
        disabled={busy}
        onClick={() => {
          setFailure('')
          setRestoring(false)
        }}
      >
        Назад
      </Button>
      <Button
        kind="filled"
        type="submit"
        form={form}
        busy={busy}
        disabled={password.trim().length < MIN_PASSWORD_LENGTH}
      >
        Выбрать файл
      </Button>
    </>
  )
  return (
    <Dialog
      question
      unasked
      title={isFirst ? 'Вы здесь впервые?' : 'Это устройство без ключа'}
      label="Ключ шифрования"
      actions={restoring ? fileChoice : choice}
    >
      <p>
        {isFirst
          ? 'Тогда нажмите «Это новый аппарат». Если раньше вы сохранили переписку в файл, её можно вернуть.'
          : 'Если перенесли чат с телефона или компьютера – восстановите файл переезда. Если аппарат новый – так и скажите, заведём новый ключ. Пока не выберете, шифрованные сообщения не уйдут.'}
      </p>
      {restoring && <OneDeviceOnly />}
      {restoring && (
        <form id={form} className="backup-form" onSubmit={(event) => void restore(event)}>
          <BackupPasswordFields
            password={password}
            setPassword={setPassword}
            again=""
            setAgain={() => {}}
            needAgain={false}
          />
          {failure && <Notice tone="error">{failure}</Notice>}
        </form>
      )}
    </Dialog>
  )
}
