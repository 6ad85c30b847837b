import { bareJid } from '@/core/jid'
import { log } from '@/core/log/logger'
import { accountGuard } from '@/core/session/accountGuard'
import type { ChatMessage } from '@/core/session/chatMessage'
import { type BackupBlock, openJson } from '@/crypto/backup/backupBlock'
import { splitDecisions, takeDecisions } from '@/crypto/backup/backupDecisions'
import { type BackupEnvelope, parseBackupFile, pickBackupFile } from '@/crypto/backup/backupFile'
import { type NotesOutcome, restoreNotes } from '@/crypto/backup/backupNotes'
import { restoreIdentitySnapshot } from '@/crypto/keys/identityBackup'
import { snapshotHasIdentity } from '@/crypto/keys/snapshotFacts'
import { type NotesVault, notesVault } from '@/crypto/notesPorts'
import { takeOverHistory } from '@/crypto/transfer/takeOverHistory'
import type { TrustMap } from '@/crypto/trust/trustMap'
import type { OmemoSnapshot } from '@/crypto/worker/protocol'

export interface OpenedBackup {
  account: string
  deviceId?: number
  identity: OmemoSnapshot
  decisions: TrustMap
  chats: Record<string, ChatMessage[]>
  notes?: NotesVault
  /** The file has notes that can't be read. */
  notesBroken?: true
}

/** Damaged notes don't keep anybody from his keys and texts. */
async function openNotes(
  account: string,
  password: string,
  block: BackupBlock,
): Promise<Pick<OpenedBackup, 'notes' | 'notesBroken'>> {
  try {
    await notesVault.load(account)
    const { status, vault } = notesVault.validateVault(await openJson(password, block))
    return status === 'ok' ? { notes: vault } : { notesBroken: true }
  } catch (error) {
    log.warn('omemo', 'notes of the backup not readable', error)
    return { notesBroken: true }
  }
}

export async function openBackup(password: string, envelope: BackupEnvelope): Promise<OpenedBackup> {
  const keys = await openJson(password, envelope.id)
  if (!snapshotHasIdentity(keys)) throw new Error('В файле нет ключа устройства')
  const { identity, decisions } = splitDecisions(keys)
  const deviceId = envelope.deviceId ?? identity.deviceId
  return {
    account: bareJid(envelope.account),
    ...(typeof deviceId === 'number' && { deviceId }),
    identity,
    decisions,
    chats: envelope.hist ? ((await openJson(password, envelope.hist)) as OpenedBackup['chats']) : {},
    ...(envelope.syn && (await openNotes(bareJid(envelope.account), password, envelope.syn))),
  }
}

/** Lets the user choose a file and opens it. Call it right after a press. */
export const chooseBackup = async (password: string): Promise<OpenedBackup> =>
  openBackup(password, parseBackupFile(await pickBackupFile()))

/**
 * Puts a backup's keys in force and merges its texts and notes into the account's. Rejects when the keys or texts
 * failed; a trouble with the notes is an answer.
 */
export async function restoreBackup(backup: OpenedBackup): Promise<NotesOutcome> {
  const { account, check, dispose } = accountGuard(
    () => new Error('Аккаунт сменился во время восстановления. История не перенесена.'),
  )
  try {
    if (account && backup.account !== account)
      throw new Error(`Файл от ${backup.account}, а вход как ${account}. Сначала тот же аккаунт.`)
    // First, or a crash in between would leave keys with which people write to those whom the user refused.
    await takeDecisions(backup.decisions)
    check()
    await restoreIdentitySnapshot(backup.account, backup.identity)
    check()
    if (Object.keys(backup.chats).length > 0) takeOverHistory(backup.account, backup.chats)
    if (!backup.notes) return backup.notesBroken ? 'broken' : 'none'
    return await restoreNotes(backup.account, backup.notes, check).catch((error: unknown) => {
      log.warn('omemo', 'notes of the backup not restored', error)
      return 'error' as const
    })
  } finally {
    dispose()
  }
}
