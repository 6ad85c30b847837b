import { compressImageForSend, isCompressible } from '@/chat/composer/compressImage'
import { isSignedIn } from '@/chat/composer/sendComposed'
import type { WritingPlace } from '@/chat/drafts/composerDraft'
import { addPendingAttachments, makePendingAttachment, type PendingAttachment } from '@/chat/drafts/pendingAttachments'
import { errorText } from '@/core/errorText'
import { makeId } from '@/core/ids'
import { showToast } from '@/core/notify/toast'
import { useSession } from '@/core/session/sessionStore'
import { enqueueFileOutbox, flushFileOutbox } from '@/media/outbox/fileOutbox'
import { UploadError } from '@/media/transport/uploadErrors'
import { isRoomJid } from '@/xmpp/rooms/roomJid'
import { sendFileMessage } from '@/xmpp/sending/sendFile'

/** A file that goes to the other device without a server, if the user agrees. */
export interface DirectTransferOffer {
  file: Blob
  name: string
  reason?: string
}

const isPicture = ({ mode, mime }: PendingAttachment) =>
  mode === 'auto' && mime.startsWith('image/') && mime !== 'image/gif'

/** Without a kind the receiver judges by the file itself. */
const kindOf = ({ mode, mime }: PendingAttachment) =>
  mode === 'file' || !/^(image|video)\//.test(mime) ? 'file' : undefined

async function sendOne(chat: string, attachment: PendingAttachment, existingId: string): Promise<void> {
  const { file, name, mime } =
    attachment.mode === 'auto' && isCompressible(attachment.mime) ? await compressImageForSend(attachment) : attachment
  await sendFileMessage(chat, file, name, mime, { mediaKind: kindOf(attachment), existingId })
}

const unsent = ({ file, name, mode }: PendingAttachment) => makePendingAttachment(file, name, mode)

export const keptText = (error: string): string => `Сеть подвела. Файл сохранён, отправим сами: ${error}`

/** Puts what can't go now where the user or the connection can send it later. */
function keepUnsent(
  { owner, chat }: WritingPlace,
  left: readonly PendingAttachment[],
  error: unknown,
  /** Of the first one's message, which may have arrived all the same. */
  triedId: string,
): DirectTransferOffer | undefined {
  const message = errorText(error)
  if (error instanceof UploadError && error.permanent) {
    const [first, ...others] = left
    if (error.tooLarge && first && !isRoomJid(chat)) {
      addPendingAttachments(others.map(unsent))
      showToast('Файл больше лимита сервера – можно отправить напрямую (P2P)')
      return { file: first.file, name: first.name, reason: message }
    }
    addPendingAttachments(left.map(unsent))
    showToast(message)
    return undefined
  }
  addPendingAttachments(
    left.map((attachment, index) => {
      const { file, name, mime } = attachment
      const id = enqueueFileOutbox({
        owner,
        to: chat,
        file,
        name,
        mime,
        mediaKind: kindOf(attachment),
        error: message,
        ...(index === 0 && { messageId: triedId }),
      })
      return { ...unsent(attachment), ...(id && { queued: { id, chat } }) }
    }),
  )
  if (useSession.getState().conn === 'online') void flushFileOutbox()
  showToast(keptText(message))
  return undefined
}

/**
 * Sends the files of one send, one after another: pictures first, since they are small. Answers with the file that is
 * too large for the server, if that ended it.
 */
export async function sendAttachments(
  place: WritingPlace,
  attachments: readonly PendingAttachment[],
): Promise<DirectTransferOffer | undefined> {
  const order = [...attachments.filter(isPicture), ...attachments.filter((attachment) => !isPicture(attachment))]
  for (const [sent, attachment] of order.entries()) {
    if (!isSignedIn(place.owner)) return undefined
    const messageId = makeId('m')
    try {
      await sendOne(place.chat, attachment, messageId)
    } catch (error) {
      return isSignedIn(place.owner) ? keepUnsent(place, order.slice(sent), error, messageId) : undefined
    }
  }
  return undefined
}
