import { log } from '@/core/log/logger'
import { attachments } from '@/xmpp/ports'
import { sendFileMessage } from '@/xmpp/sending/sendFile'

/** Sends a picture or a short animation as a sticker. Throws with a text for the user. */
export async function sendStickerMessage(
  peer: string,
  file: Blob,
  fileName = '',
  declaredMime?: string,
): Promise<void> {
  const { mime, ext, kind } = await attachments.sniffStickerType(file, declaredMime)
  log.marker('STICKER_SEND', { declared: declaredMime, mime, ext, kind, size: file.size, fileName })
  if (kind === 'tgs')
    throw new Error(
      'Этот стикер в формате Telegram .tgs (Lottie). Мы крутим webm и gif. Переимпортируйте пак или пришлите логи диалога из меню трёх точек.',
    )
  const name = /\.[a-z0-9]+$/i.test(fileName) ? fileName : `sticker-${Date.now()}.${ext}`
  const sticker = file.type === mime ? file : new Blob([file], { type: mime })
  await sendFileMessage(peer, sticker, name, mime, { mediaKind: 'sticker' })
}
