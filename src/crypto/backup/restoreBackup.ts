import { bareJid } from '@/core/jid'
import { log } from '@/core/log/logger'
import { showToast } from '@/core/notify/toast'
import { accountGuard } from '@/core/session/accountGuard'
import type { ChatMessage } from '@/core/session/chatMessage'
import { type BackupBlock, openJson } from '@/crypto/backup/backupBlock'
import { type SavedDecisions, splitDecisions, takeDecisions, withRefusals } from '@/crypto/backup/backupDecisions'
import { type BackupEnvelope, parseBackupFile, pickBackupFile } from '@/crypto/backup/backupFile'
import { type NotesOutcome, restoreNotes } from '@/crypto/backup/backupNotes'
import { readRefusals } from '@/crypto/backup/refusalNote'
import { restoreIdentitySnapshot } from '@/crypto/keys/identityBackup'
import { snapshotHasIdentity } from '@/crypto/keys/snapshotFacts'
import { type NotesVault, notesVault } from '@/crypto/notesPorts'
import { openEncryptionSettings } from '@/crypto/screens/openEncryptionSettings'
import { takeOverHistory } from '@/crypto/transfer/takeOverHistory'
import { takeRoomPeople } from '@/crypto/trust/roomPeople'
import type { OmemoSnapshot } from '@/crypto/worker/protocol'

/** The user needn't check devices when the decisions about them are known up to this long ago. */
const KNOWN_FOR_MS = 24 * 3_600_000

export interface OpenedBackup extends SavedDecisions {
  account: string
  deviceId?: number
  identity: OmemoSnapshot
  chats: Record<string, ChatMessage[]>
  notes?: NotesVault
  /** The file has notes that can't be read. */
  notesBroken?: true
}

/** Damaged notes don't keep anybody from his keys and messages. */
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
  const { identity, ...decided } = splitDecisions(keys)
  const deviceId = envelope.deviceId ?? identity.deviceId
  return {
    account: bareJid(envelope.account),
    ...(typeof deviceId === 'number' && { deviceId }),
    identity,
    ...decided,
    chats: envelope.hist ? ((await openJson(password, envelope.hist)) as OpenedBackup['chats']) : {},
    ...(envelope.syn && (await openNotes(bareJid(envelope.account), password, envelope.syn))),
  }
}

/** Lets the user choose a file and opens it. Call it right after a press. */
export const chooseBackup = async (password: string): Promise<OpenedBackup> =>
  openBackup(password, parseBackupFile(await pickBackupFile()))

/**
 * Restores the backup's trust decisions and those noted later. Answers up to when they are known; 0 when the note is
 * missing, which every device publishes.
 */
async function takeAllDecisions({ account, identity, decisions, savedAt, people }: OpenedBackup): Promise<number> {
  const note = await readRefusals(identity)
  const isLater = note !== undefined && note.at > savedAt
  await takeDecisions(isLater ? withRefusals(decisions, note.refused) : decisions)
  for (const [room, record] of Object.entries(people)) takeRoomPeople(account, room, record, { isOld: true })
  return note ? Math.max(note.at, savedAt) : 0
}

/** Somebody may have deleted the later note, so that a stolen device is trusted again. */
function tellWhatIsUnknown(knownUntil: number): void {
  const age = Date.now() - knownUntil
  if (Math.abs(age) < KNOWN_FOR_MS) return
  const since = knownUntil > 0 && age > 0 ? new Date(knownUntil).toLocaleDateString('ru') : 'сохранения файла'
  showToast(`Если после ${since} вы перестали доверять какому-то устройству, откажите ему здесь ещё раз.`, {
    sticky: true,
    action: { label: 'Открыть устройства', onClick: openEncryptionSettings },
  })
}

/**
 * Puts a backup's keys in force and merges its messages and notes into the account's. Rejects when the keys or messages
 * failed; a trouble with the notes is an answer.
 */
export async function restoreBackup(backup: OpenedBackup): Promise<NotesOutcome> {
  const { account, check, dispose } = accountGuard(
    () => new Error('Аккаунт сменился во время восстановления. История не перенесена.'),
  )
  try {
    if (account && backup.account !== account)
      throw new Error(`Файл от ${backup.account}, а вход как ${account}. Сначала тот же аккаунт.`)
    // Before the keys: after a crash in between, people would write to devices that the user refused.
    const knownUntil = await takeAllDecisions(backup)
    check()
    await restoreIdentitySnapshot(backup.account, backup.identity)
    check()
    tellWhatIsUnknown(knownUntil)
    takeOverHistory(backup.account, backup.chats)
    if (!backup.notes) return backup.notesBroken ? 'broken' : 'none'
    return await restoreNotes(backup.account, backup.notes, check).catch((error: unknown) => {
      log.warn('omemo', 'notes of the backup not restored', error)
      return 'error' as const
    })
  } finally {
    dispose()
  }
}
