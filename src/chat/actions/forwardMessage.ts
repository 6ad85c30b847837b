import { userErrorText } from '@/core/errorText'
import { localPart } from '@/core/jid'
import { showToast } from '@/core/notify/toast'
import type { ChatMessage, MediaKind } from '@/core/session/chatMessage'
import { fetchAttachmentAsFile } from '@/media/download/attachmentBytes'
import { withoutCameraNotes } from '@/media/transport/withoutCameraNotes'
import { sendFileMessage } from '@/xmpp/sending/sendFile'
import { sendChatMessage } from '@/xmpp/sending/sendText'

/** Kinds that the file itself doesn't tell. */
const KEPT_KINDS: ReadonlySet<MediaKind | undefined> = new Set(['sticker', 'videonote', 'file'])

async function forwardAttachment(target: string, url: string, message: ChatMessage): Promise<void> {
  const { fileName, mime, mediaKind } = message
  const file = await fetchAttachmentAsFile(url, { fileName, mime })
  const kept = KEPT_KINDS.has(mediaKind)
  const leaving = kept ? file : await withoutCameraNotes(file) // its sender's program may have left the place in it
  await sendFileMessage(target, leaving, file.name, file.type || mime, kept ? { mediaKind } : {})
}

async function forwardText(target: string, message: ChatMessage, peerName: string): Promise<void> {
  const author = message.mucNick || localPart(message.from) || peerName || 'контакт'
  const text = message.body.trim() ? `↪ Переслано от ${author}:\n${message.body}` : `↪ Переслано от ${author}`
  let opening = 'будет связь'
  const result = await sendChatMessage(target, text, {
    onOmemoBlocked() {
      opening = 'откроется шифрование' // the other chat shows what it waits for
    },
  })
  if (result === 'queued') showToast(`Переслано – уйдёт, когда ${opening}`)
  if (result === 'failed') showToast('Не переслалось – повтор по значку у сообщения')
}

/** Sends a copy to another chat. */
export async function forwardMessage(target: string, message: ChatMessage, peerName: string): Promise<void> {
  const { mediaUrl, mediaKind } = message
  try {
    if (mediaUrl && mediaKind !== 'text') await forwardAttachment(target, mediaUrl, message)
    else await forwardText(target, message, peerName)
  } catch (error) {
    showToast(userErrorText(error))
  }
}
