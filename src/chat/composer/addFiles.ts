import { addressed, keepPack } from '@/chat/composer/sendAttachments'
import {
  addPendingAttachments,
  makePendingAttachment,
  maxAttachmentBytes,
  type PendingAttachment,
} from '@/chat/drafts/pendingAttachments'
import { bareJid } from '@/core/jid'
import { showToast } from '@/core/notify/toast'
import { isRoomJid } from '@/core/session/contactOf'
import { useSession } from '@/core/session/sessionStore'
import { holdFile, offerDirectly } from '@/media/outbox/fileOutbox'
import { MAX_ENCRYPTED_FILE_BYTES } from '@/media/transport/attachmentCipher'
import { cachedUploadLimit } from '@/media/transport/uploadLimit'
import { formatFileBytes } from '@/media/transfer/transferFormats'
import { P2P_MAX_FILE_BYTES } from '@/media/transfer/transferLimits'

export const tooLargeText = ({ name }: { name: string }): string =>
  `«${name}» больше 1.5 ГБ – такой размер не отправляем`

/**
 * Adds files to the pack, whatever way they came. One that the server wouldn't take can go directly to the other device.
 * Where one file is impossible nothing is added.
 */
export function addComposerFiles(
  chat: string,
  picked: readonly File[],
  mode: PendingAttachment['mode'] = 'auto',
): void {
  const empty = picked.find(({ size }) => size === 0)
  if (empty) showToast(`«${empty.name}» не отправить: файл пустой, или это папка`)
  const files = picked.filter(({ size }) => size > 0).map((file) => makePendingAttachment(file, file.name, mode))
  const impossible = files.find(({ size }) => size > P2P_MAX_FILE_BYTES)
  if (impossible) return showToast(`«${impossible.name}» больше 20 ГБ – сейчас это предел прямой передачи`)
  const place = { owner: bareJid(useSession.getState().jid), chat }
  const add = (fitting: typeof files) => {
    addPendingAttachments(chat, fitting)
    keepPack(place, fitting)
  }
  if (isRoomJid(chat)) {
    const tooLarge = files.find(({ size }) => size > maxAttachmentBytes)
    return tooLarge ? showToast(tooLargeText(tooLarge)) : add(files)
  }
  const limit = Math.min(cachedUploadLimit() ?? MAX_ENCRYPTED_FILE_BYTES, MAX_ENCRYPTED_FILE_BYTES)
  add(files.filter(({ size }) => size <= limit))
  const [direct, ...others] = files.filter(({ size }) => size > limit)
  if (others.length > 0) showToast('Большие файлы отправляются напрямую (P2P) по одному')
  if (!direct) return
  const waiting = addressed(place, direct)
  holdFile(waiting)
  offerDirectly(
    waiting,
    `Файл больше лимита сервера (${formatFileBytes(limit)}) – отправим напрямую между устройствами без серверов.`,
  )
}
