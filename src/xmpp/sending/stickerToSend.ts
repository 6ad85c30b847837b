import { log } from '@/core/log/logger'
import { attachments } from '@/xmpp/ports'

/** A picture or a short animation under the type that it really has. Throws with a text for the user. */
export async function stickerToSend(file: Blob, fileName = '', declaredMime?: string): Promise<File> {
  const { mime, ext, kind } = await attachments.sniffStickerType(file, declaredMime)
  log.marker('STICKER_SEND', { declared: declaredMime, mime, ext, kind, size: file.size, fileName })
  if (kind === 'tgs')
    throw new Error(
      'Этот стикер в формате Telegram .tgs (Lottie). Мы крутим webm и gif. Переимпортируйте пак или пришлите логи диалога из меню трёх точек.',
    )
  // One made from an own photo is called after the moment, or the place.
  const name = /^sticker-.*\.[a-z0-9]+$/i.test(fileName) ? fileName : `sticker-${Date.now()}.${ext}`
  return new File([file], name, { type: mime })
}
