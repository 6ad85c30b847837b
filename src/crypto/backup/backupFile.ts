import { toBase64 } from '@/core/bytes'
import { localPart } from '@/core/jid'
import { parseJson } from '@/core/json'
import { platformBridge } from '@/core/platform/bridgeTypes'
import { downloadBlob } from '@/core/platform/webSaveFile'
import type { BackupBlock } from '@/crypto/backup/backupBlock'

const BACKUP_FILE_HEADER = 'tremzorchat-backup:v1'
const KIND = 'tremzor-backup'
const MIME = 'application/octet-stream'

/** What a backup file holds. The key order is that of the file. */
export interface BackupEnvelope {
  v: 1
  kind: typeof KIND
  account: string
  exportedAt: number
  deviceId?: number
  /** The account's keys. */
  id: BackupBlock
  /** Its messages. */
  hist?: BackupBlock
  /** Its notes. */
  syn?: BackupBlock
}

export const formatBackupFile = (envelope: BackupEnvelope): string =>
  `${BACKUP_FILE_HEADER}\n${JSON.stringify(envelope)}`

/** Takes a file without its first line, too. */
export function parseBackupFile(text: string): BackupEnvelope {
  const content = text.trim()
  const json = content.startsWith(BACKUP_FILE_HEADER) ? content.slice(BACKUP_FILE_HEADER.length) : content
  const envelope = parseJson(json) as Partial<BackupEnvelope> | null | undefined
  if (envelope?.v !== 1 || envelope.kind !== KIND || !envelope.id) throw new Error('Это не файл переезда Tremzor')
  if (!envelope.account || typeof envelope.account !== 'string') throw new Error('В файле нет аккаунта')
  return envelope as BackupEnvelope
}

const backupFileName = (account: string): string =>
  `tremzorchat-${(account.includes('@') && localPart(account)) || 'backup'}-${new Date().toISOString().slice(0, 10)}.tcbak`

/** Resolves when the file is saved, or handed to the browser's downloads. */
export async function saveBackupFile(envelope: BackupEnvelope): Promise<void> {
  const bytes = new TextEncoder().encode(formatBackupFile(envelope))
  const fileName = backupFileName(envelope.account)
  const bridge = platformBridge()
  if (!bridge?.saveFile) return downloadBlob(fileName, new Blob([bytes], { type: MIME }))
  const saved = await bridge.saveFile({ dataBase64: toBase64(bytes), fileName, mime: MIME })
  if (saved.canceled || saved.error === 'canceled') throw new Error('Файл не сохранён')
  if (!saved.ok) throw new Error(saved.error || 'Не удалось сохранить файл')
}

/** The text of a file that the user chooses. Call it right after a press: browsers allow no chooser otherwise. */
export function pickBackupFile(): Promise<string> {
  const input = document.createElement('input')
  input.type = 'file'
  input.accept = '.tcbak,.json,text/plain'
  return new Promise((resolve, reject) => {
    const refuse = () => reject(new Error('Файл не выбран'))
    input.addEventListener('cancel', refuse)
    input.addEventListener('change', () => {
      const file = input.files?.[0]
      if (!file) return refuse()
      file.text().then(resolve, () => reject(new Error('Не прочитался файл')))
    })
    input.click()
  })
}
