import { type FormEvent, useId, useState } from 'react'
import { showToast } from '@/core/notify/toast'
import { MIN_PASSWORD_LENGTH } from '@/crypto/backup/backupBlock'
import { saveBackupFile } from '@/crypto/backup/backupFile'
import { backupNotesMessage } from '@/crypto/backup/backupNotes'
import { BackupPasswordFields, OneDeviceOnly } from '@/crypto/backup/BackupPasswordFields'
import { createBackup } from '@/crypto/backup/createBackup'
import { replaceKeysInUse } from '@/crypto/backup/replaceKeysInUse'
import { chooseBackup } from '@/crypto/backup/restoreBackup'
import { Button } from '@/look/controls/Button'
import { Notice } from '@/look/controls/Notice'
import { Dialog } from '@/look/dialogs/Dialog'
import { keysErrorText } from '@/xmpp/client/keysElsewhere'

async function exportBackup(password: string): Promise<void> {
  await saveBackupFile(await createBackup(password))
  showToast('Файл переезда сохранён')
}

async function importBackup(password: string): Promise<void> {
  const notes = await replaceKeysInUse(await chooseBackup(password))
  const { text, ...options } = backupNotesMessage('Ключ и история на месте', notes)
  showToast(text, options)
}

/** Saves this device's keys, messages and notes to a file, or takes them from one. */
export function BackupDialog({ mode, onClose }: { mode: 'export' | 'import'; onClose: () => void }) {
  const form = useId()
  const [password, setPassword] = useState('')
  const [again, setAgain] = useState('')
  const [failure, setFailure] = useState('')
  const [busy, setBusy] = useState(false)
  const saving = mode === 'export'

  async function submit(event: FormEvent): Promise<void> {
    event.preventDefault()
    setFailure('')
    if (password.trim().length < MIN_PASSWORD_LENGTH) return setFailure('Пароль от 8 символов')
    if (saving && again !== password) return setFailure('Пароли не совпали')
    setBusy(true)
    try {
      await (saving ? exportBackup : importBackup)(password)
      onClose()
    } catch (error) {
      setFailure(keysErrorText(error))
      setBusy(false)
    }
  }

  return (
    <Dialog
      title={saving ? 'Сохранить переезд' : 'Восстановить из файла'}
      onClose={() => busy || onClose()}
      actions={
        <>
          <Button disabled={busy} onClick={onClose}>
            Отмена
          </Button>
          <Button kind="filled" type="submit" form={form} busy={busy}>
            {saving ? 'Сохранить файл' : 'Выбрать файл'}
          </Button>
        </>
      }
    >
      <p>Пароль только у вас. Файл на сайте или в облаке бесполезен без него.</p>
      {!saving && <OneDeviceOnly />}
      <form id={form} className="backup-form" onSubmit={(event) => void submit(event)}>
        <BackupPasswordFields
          password={password}
          setPassword={setPassword}
          again={again}
          setAgain={setAgain}
          needAgain={saving}
        />
        {failure && <Notice tone="error">{failure}</Notice>}
      </form>
    </Dialog>
  )
}
