import { accountGuard } from '@/core/session/accountGuard'
import { openJson, sealJson } from '@/crypto/backup/backupBlock'
import { withDecisions } from '@/crypto/backup/backupDecisions'
import type { BackupEnvelope } from '@/crypto/backup/backupFile'
import { hasNotes, readableNotes } from '@/crypto/backup/backupNotes'
import { exportIdentitySnapshot } from '@/crypto/keys/identityBackup'
import { withoutNotes } from '@/crypto/keys/restoreNote'
import { snapshotHasIdentity } from '@/crypto/keys/snapshotFacts'
import { notesVault } from '@/crypto/notesPorts'
import { exportAllHistory } from '@/xmpp/history/localHistory'

const unreadableNotes = () => new Error('Заметки не прочитались. Копия не создана.')
const requireReadableNotes = (account: string): void => {
  if (!readableNotes(account)) throw unreadableNotes()
}

/**
 * Encrypts the signed-in account's keys, messages and notes. Resolves only once every part could be decrypted again.
 */
export async function createBackup(password: string): Promise<BackupEnvelope> {
  const { account, step, dispose } = accountGuard(() => new Error('Аккаунт сменился во время создания копии.'))
  const seal = async (value: unknown) => {
    const block = await step(sealJson(password, value))
    return { block, proof: await step(openJson(password, block)) }
  }
  try {
    if (!account) throw new Error('Сначала войдите')
    await step(
      notesVault.load(account).catch(() => {
        throw unreadableNotes()
      }),
    )
    requireReadableNotes(account)
    const snapshot = await step(exportIdentitySnapshot(account))
    if (!snapshotHasIdentity(snapshot)) throw new Error('На этом устройстве ещё нет ключа шифрования')
    const { chats } = await step(exportAllHistory())

    const keys = await seal(await step(withDecisions(account, withoutNotes(snapshot))))
    if (!snapshotHasIdentity(keys.proof)) throw new Error('Проверка бэкапа не прошла')
    const texts = Object.keys(chats).length > 0 ? await seal(chats) : undefined

    requireReadableNotes(account)
    await step(notesVault.flushZozazudNow())
    requireReadableNotes(account)
    const { status, vault } = notesVault.validateVault(notesVault.readCurrentVault(account))
    if (status !== 'ok') throw unreadableNotes()
    const notes = hasNotes(vault) ? await seal(vault) : undefined

    return {
      v: 1,
      kind: 'tremzor-backup',
      account,
      exportedAt: Date.now(),
      ...(typeof snapshot.deviceId === 'number' && { deviceId: snapshot.deviceId }),
      id: keys.block,
      ...(texts && { hist: texts.block }),
      ...(notes && { syn: notes.block }),
    }
  } finally {
    dispose()
  }
}
