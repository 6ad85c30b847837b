import { sendElsewhere } from '@/chat/actions/sendElsewhere'
import { answerLeaves } from '@/chat/drafts/replyDraft'
import { userErrorText } from '@/core/errorText'
import { makeId } from '@/core/ids'
import { bareJid, localPart } from '@/core/jid'
import { showToast } from '@/core/notify/toast'
import { holdPage } from '@/core/pageHolds'
import type { ChatMessage } from '@/core/session/chatMessage'
import { shortAuthor } from '@/core/session/roomAuthor'
import { useSession } from '@/core/session/sessionStore'
import { DELETED } from '@/core/session/withoutQuotes'
import { fetchAttachmentAsFile } from '@/media/download/attachmentBytes'
import { sendFiles } from '@/media/outbox/fileOutbox'
import { noteFileGoes, noteFileSafe } from '@/media/outbox/lostFiles'
import { sendVideoNoteMessage } from '@/media/outbox/videoNotes'

/** A file that doesn't leave waits in the pack of that chat, and goes by itself. */
async function forwardAttachment(target: string, url: string, message: ChatMessage): Promise<void> {
  answerLeaves.tell(target)
  const { fileName, mime, mediaKind: kind } = message
  const asked = { owner: bareJid(useSession.getState().jid), to: target, messageId: makeId('m') }
  const letPageGo = holdPage() // nothing of it is on this device yet
  noteFileGoes({ ...asked, name: fileName || 'Файл' })
  const file = await fetchAttachmentAsFile(url, { fileName, mime }).finally(() => {
    letPageGo()
    noteFileSafe(asked)
  })
  if (kind === 'videonote') return sendVideoNoteMessage(target, file)
  await sendFiles([{ ...asked, file, name: file.name, mime: file.type || mime || '', mediaKind: kind }])
}

async function forwardText(target: string, message: ChatMessage, peerName: string): Promise<void> {
  const inRoom = message.mine ? message.mucNick : message.mucNick && shortAuthor(message)
  const author = inRoom || localPart(message.from) || peerName || 'контакт'
  const text = message.body.trim() ? `↪ Переслано от ${author}:\n${message.body}` : `↪ Переслано от ${author}`
  const result = await sendElsewhere(target, text, 'Переслано')
  if (result === 'failed') showToast('Не переслалось – повтор по значку у сообщения')
}

/** Sends a copy to another chat. */
export async function forwardMessage(target: string, message: ChatMessage, peerName: string): Promise<void> {
  const { mediaUrl, mediaKind, retracted } = message
  if (retracted) return showToast(DELETED) // while the user chose to whom
  try {
    if (mediaUrl && mediaKind !== 'text') await forwardAttachment(target, mediaUrl, message)
    else await forwardText(target, message, peerName)
  } catch (error) {
    showToast(userErrorText(error))
  }
}
