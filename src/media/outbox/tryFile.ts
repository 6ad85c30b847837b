import { answerWithin } from '@/core/answerWithin'
import { compressImageForSend } from '@/media/outbox/compressImage'
import { linkOf, mayHaveLeft, noteUploaded, type WaitingFile } from '@/media/outbox/keptFiles'
import { asWebUrl } from '@/media/transport/encryptedLink'
import { isArchived } from '@/xmpp/archive/isArchived'
import { sendFileMessage } from '@/xmpp/sending/sendFile'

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

/**
 * One try of a file; resolves when the server has its message. What was picked lies in the queue, but a picture leaves
 * small unless it is sent as a file. `isWanted`: whether nobody has taken it out meanwhile.
 */
export async function tryFile(waiting: WaitingFile, isWanted: () => boolean, skipAdd = false): Promise<void> {
  const { to, mediaKind, messageId } = waiting
  if (mayHaveLeft(messageId) && (await isArchived(to, messageId))) return
  const { file, name, mime } = mediaKind ? waiting : await compressImageForSend(waiting)
  await sendFileMessage(to, file, name, mime, {
    mediaKind,
    existingId: messageId,
    skipAdd,
    link: await servedLink(messageId),
    async onUploaded(link) {
      if (!isWanted()) throw new Error('taken out')
      await answerWithin(DISK_MS, () => noteUploaded(waiting, link), undefined)
    },
  })
}
