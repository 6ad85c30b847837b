import { bareJid } from '@/core/jid'
import { placeByConfirmation } from '@/core/places/ownPlaces'
import type { ChatMessage } from '@/core/session/chatMessage'
import { isRoomJid } from '@/core/session/contactOf'
import { useSession } from '@/core/session/sessionStore'
import { timeOfNew } from '@/core/session/storedMessages'
import type { WaitingFile } from '@/media/outbox/keptFiles'
import { findOwnMessage, quoteFields } from '@/xmpp/sending/ownMessages'
import { getBlobUrl, rememberBlobUrl } from '@/xmpp/sending/sentPreviews'

/* A video note has its bubble from the start, which tells how the sending goes. */

export const hasBubble = ({ mediaKind }: Pick<WaitingFile, 'mediaKind'>): boolean => mediaKind === 'videonote'

const patch = ({ messageId }: WaitingFile, fields: Partial<ChatMessage>) =>
  useSession.getState().patchOwnMessage(messageId, fields)

export const noteGoes = (note: WaitingFile): void =>
  patch(note, { receipt: 'sending', sendError: undefined, returned: undefined })
/** With a reason while it is under way, the bubble says that the note waits. */
export const noteWaits = (note: WaitingFile, why: string): void => patch(note, { receipt: 'sending', sendError: why })
export const noteFails = (note: WaitingFile, why: string): void => patch(note, { receipt: 'failed', sendError: why })

export function noteLeft(note: WaitingFile): void {
  const group = isRoomJid(note.to)
  if (!group) placeByConfirmation(note.messageId, note.to) // others went on writing while it was uploaded
  patch(note, { sendError: undefined, ...(group && { receipt: undefined }) })
  const preview = getBlobUrl(note.messageId)
  if (preview) rememberBlobUrl(note.messageId, preview, note.file.size)
  // Never lowers: the peer's receipt may have come first.
  if (!group) useSession.getState().updateReceipt(note.messageId, 'sent', note.to)
}

/** Also after a restart, from which the bubble comes back without its picture, or not at all. */
export function showNote(note: WaitingFile): void {
  const { owner, to, file, name, mime, messageId } = note
  const { addMessage } = useSession.getState()
  const preview = URL.createObjectURL(file)
  rememberBlobUrl(messageId, preview)
  if (findOwnMessage(messageId, to)) patch(note, { mediaUrl: preview })
  else
    addMessage({
      id: messageId,
      from: bareJid(owner),
      to: bareJid(to),
      body: '',
      ts: timeOfNew(to),
      mine: true,
      mediaKind: 'videonote',
      mediaUrl: preview,
      fileName: name,
      fileSize: file.size,
      mime,
      receipt: 'sending',
      ...quoteFields(note.replyTo),
    })
}
