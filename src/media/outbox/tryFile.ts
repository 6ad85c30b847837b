import { answerWithin } from '@/core/answerWithin'
import { leavingFile } from '@/media/outbox/leavingFile'
import { findKeptFile, isReadable, linkOf, mayHaveLeft, noteUploaded, type WaitingFile } from '@/media/outbox/keptFiles'
import { asWebUrl } from '@/media/transport/encryptedLink'
import { UploadError } from '@/media/transport/uploadErrors'
import { isArchived } from '@/xmpp/archive/isArchived'
import { sendFileMessage, type SendFileOptions } from '@/xmpp/sending/sendFile'

const PATIENCE_MS = 10_000
/** A browser's database may never answer. */
const DISK_MS = 5000

/** Whether the server has deleted the file since it was uploaded. */
async function isGone(link: string): Promise<boolean> {
  try {
    const { status } = await fetch(asWebUrl(link), { method: 'HEAD', signal: AbortSignal.timeout(PATIENCE_MS) })
    return status === 404 || status === 410
  } catch {
    return false
  }
}

async function servedLink(messageId: string): Promise<string | undefined> {
  const link = linkOf(messageId)
  return link && !(await isGone(link)) ? link : undefined
}

/** What was picked, or the copy on the disk where that is gone from the device, or was changed. */
async function readableFile(waiting: WaitingFile): Promise<Blob> {
  if (await isReadable(waiting.file)) return waiting.file
  const kept = (await findKeptFile(waiting))?.file
  if (kept && kept !== waiting.file) return kept
  throw new UploadError(`«${waiting.name}» не удалось прочитать. Выберите файл заново; папку отправьте архивом.`, {
    permanent: true,
  })
}

interface Try extends Required<Pick<SendFileOptions, 'skipAdd' | 'isWanted' | 'beforeMessage'>> {
  /** Resolves once the message of the uploaded file may leave. */
  awaitTurn: () => Promise<void>
}

/**
 * One try of a file; resolves when the server has its message. `isWanted`: whether nobody has taken it out meanwhile.
 */
export async function tryFile(picked: WaitingFile, { isWanted, awaitTurn, ...options }: Try): Promise<void> {
  const { to, mediaKind, messageId, replyTo } = picked
  if (mayHaveLeft(messageId) && (await isArchived(to, messageId))) return
  const waiting = { ...picked, file: await readableFile(picked) }
  const { file, name, mime } = await leavingFile(waiting)
  await sendFileMessage(to, file, name, mime, {
    ...options,
    isWanted,
    mediaKind,
    replyTo,
    existingId: messageId,
    link: await servedLink(messageId),
    async onUploaded(link) {
      if (isWanted() && link !== linkOf(messageId))
        await answerWithin(DISK_MS, () => noteUploaded(waiting, link), undefined)
      if (isWanted()) await awaitTurn()
    },
  })
}
