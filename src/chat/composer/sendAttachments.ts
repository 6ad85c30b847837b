import type { WritingPlace } from '@/chat/drafts/composerDraft'
import type { PendingAttachment } from '@/chat/drafts/pendingAttachments'
import { keepPicked, sendFiles } from '@/media/outbox/fileOutbox'
import type { WaitingFile } from '@/media/outbox/keptFiles'
import type { ReplyTarget } from '@/xmpp/outbox/outboxItems'

const isPicture = ({ mediaKind, mime }: WaitingFile) => !mediaKind && mime.startsWith('image/') && mime !== 'image/gif'

/** With its chat and the id of its message: nobody else gets it any more. */
export const addressed = (
  { owner, chat }: Pick<WritingPlace, 'owner' | 'chat'>,
  { file, name, mime, mode, messageId }: PendingAttachment,
): WaitingFile => ({
  owner,
  to: chat,
  file,
  name,
  mime,
  // Without a kind the receiver judges by the file itself.
  ...((mode === 'file' || !/^(image|video)\//.test(mime)) && { mediaKind: 'file' }),
  ...(mode === 'file' && { asPicked: true }),
  messageId,
})

/** What was picked outlives the program, as the draft does. */
export function keepPack(place: Pick<WritingPlace, 'owner' | 'chat'>, picked: readonly PendingAttachment[]): void {
  for (const attachment of picked) keepPicked(addressed(place, attachment))
}

/** Sends the files of one send, pictures first, since they are small. */
export function sendTogether(files: readonly WaitingFile[], replyTo?: ReplyTarget): Promise<void> {
  const [first, ...others] = [...files.filter(isPicture), ...files.filter((file) => !isPicture(file))]
  return first ? sendFiles([{ ...first, replyTo: replyTo ?? first.replyTo }, ...others]) : Promise.resolve()
}
