import type { WritingPlace } from '@/chat/drafts/composerDraft'
import {
  addPendingAttachments,
  destinationOf,
  makePendingAttachment,
  type PendingAttachment,
} from '@/chat/drafts/pendingAttachments'
import { userErrorText } from '@/core/errorText'
import { makeId } from '@/core/ids'
import { log } from '@/core/log/logger'
import { showToast } from '@/core/notify/toast'
import { isRoomJid } from '@/core/session/contactOf'
import { useSession } from '@/core/session/sessionStore'
import { compressImageForSend } from '@/media/outbox/compressImage'
import { enqueueFileOutbox, flushFileOutbox, isCurrentFileOwner, tellWaiting } from '@/media/outbox/fileOutbox'
import { forgetFile, keepFile, type WaitingFile } from '@/media/outbox/keptFiles'
import { tryFile } from '@/media/outbox/tryFile'
import { isPermanentUploadError } from '@/media/transport/uploadErrors'

/** A file that goes to the other device without a server, if the user agrees. */
export interface DirectTransferOffer {
  file: Blob
  name: string
  reason?: string
}

type Route = Pick<WritingPlace, 'owner' | 'chat'>

interface Outgoing {
  attachment: PendingAttachment
  /** Stays with the file through all tries: a message may arrive although its sending failed. */
  messageId: string
}

const isPicture = ({ mode, mime, kind }: PendingAttachment) =>
  !kind && mode === 'auto' && mime.startsWith('image/') && mime !== 'image/gif'

/** Without a kind the receiver judges by the file itself. */
const kindOf = ({ mode, mime, spoken, kind }: PendingAttachment) =>
  kind ?? (!spoken && (mode === 'file' || !/^(image|video)\//.test(mime)) ? 'file' : undefined)

/** The file goes to the other device as it would go through the server. */
export async function directOffer(attachment: PendingAttachment, reason?: string): Promise<DirectTransferOffer> {
  const { file, name } = kindOf(attachment) ? attachment : await compressImageForSend(attachment)
  return { file, name, reason }
}

/** For the pack again, with a new preview. */
const unsent = ({ attachment: { file, name, mode, spoken, kind } }: Outgoing): PendingAttachment => ({
  ...makePendingAttachment(file, name, mode),
  spoken,
  kind,
})

const waitingFile = ({ owner, chat }: Route, { attachment, messageId }: Outgoing): WaitingFile => {
  const { file, name, mime, spoken } = attachment
  return { owner, to: chat, file, name, mime, mediaKind: kindOf(attachment), spoken: spoken && true, messageId }
}

/** What was said can't be picked again: it waits on the disk until the user sends it, or takes it out. */
export function holdVoice(route: Route, attachment: PendingAttachment): void {
  if (attachment.spoken)
    keepFile({ ...waitingFile(route, { attachment, messageId: attachment.spoken.messageId }), held: true })
}

/** The user decides about it: it doesn't go by itself, also after a restart. */
function leaveToUser(route: Route, outgoing: Outgoing): void {
  if (outgoing.attachment.spoken) holdVoice(route, outgoing.attachment)
  else forgetFile({ owner: route.owner, messageId: outgoing.messageId })
}

/** Leaves the files to the outbox, and shows them in the pack until it has sent them. */
function sendLater(route: Route, left: readonly Outgoing[], error: string): void {
  addPendingAttachments(
    left.map((outgoing) => {
      const id = enqueueFileOutbox({ ...waitingFile(route, outgoing), error })
      return { ...unsent(outgoing), ...(id && { queued: { id, chat: route.chat, messageId: outgoing.messageId } }) }
    }),
  )
  if (useSession.getState().conn === 'online') void flushFileOutbox()
  void tellWaiting(error)
}

/** Puts what can't go now where the user or the connection can send it later. */
async function keepUnsent(
  route: Route,
  left: readonly Outgoing[],
  error: unknown,
): Promise<DirectTransferOffer | undefined> {
  const [first] = left
  if (!isPermanentUploadError(error)) {
    sendLater(route, left, userErrorText(error))
    return undefined
  }
  for (const outgoing of left) leaveToUser(route, outgoing)
  const back = left.map((outgoing) => ({
    ...unsent(outgoing),
    refused: { chat: route.chat, messageId: outgoing.messageId },
  }))
  if (error.tooLarge && first && !isRoomJid(route.chat)) {
    addPendingAttachments(back.slice(1))
    showToast('Файл больше лимита сервера – можно отправить напрямую (P2P)')
    return directOffer(first.attachment, error.message)
  }
  addPendingAttachments(back)
  showToast(error.message)
  return undefined
}

/** Reading a larger one twice at once can take a phone's memory. It lies on the disk once it has to wait. */
const KEPT_FROM_THE_START_BYTES = 32 * 1024 * 1024

/**
 * Sends the files of one send, one after another: pictures first, since they are small. Answers with the file that is
 * too large for the server, if that ended it.
 */
export async function sendAttachments(
  route: Route,
  attachments: readonly PendingAttachment[],
): Promise<DirectTransferOffer | undefined> {
  const order = [...attachments.filter(isPicture), ...attachments.filter((attachment) => !isPicture(attachment))].map(
    (attachment) => ({ attachment, messageId: destinationOf(attachment)?.messageId ?? makeId('m') }),
  )
  log.info('upload', 'files taken', { ids: order.map(({ messageId }) => messageId) })
  const isWanted = () => isCurrentFileOwner(route.owner)
  for (const outgoing of order)
    if (outgoing.attachment.size <= KEPT_FROM_THE_START_BYTES) keepFile(waitingFile(route, outgoing))
  for (const [sent, outgoing] of order.entries()) {
    if (!isWanted()) return undefined
    try {
      await tryFile(waitingFile(route, outgoing), isWanted)
      forgetFile({ owner: route.owner, messageId: outgoing.messageId })
    } catch (error) {
      return isWanted() ? keepUnsent(route, order.slice(sent), error) : undefined
    }
  }
  return undefined
}
