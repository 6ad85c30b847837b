import type { DirectTransferOffer } from '@/chat/composer/sendAttachments'
import { addPendingAttachments, makePendingAttachment, maxAttachmentBytes } from '@/chat/drafts/pendingAttachments'
import { showToast } from '@/core/notify/toast'
import { isRoomJid } from '@/core/session/contactOf'
import { MAX_ENCRYPTED_FILE_BYTES } from '@/media/transport/attachmentCipher'
import { cachedUploadLimit } from '@/media/transport/uploadLimit'
import { formatFileBytes } from '@/media/transfer/transferFormats'
import { P2P_MAX_FILE_BYTES } from '@/media/transfer/transferLimits'

export const tooLargeText = ({ name }: { name: string }): string =>
  `«${name}» больше 1.5 ГБ – такой размер не отправляем`

const add = (files: readonly File[]) =>
  addPendingAttachments(files.map((file) => makePendingAttachment(file, file.name)))

/**
 * Adds picked files to the pack. Answers with the one that the server wouldn't take: it can go directly to the other
 * device. Where one file is impossible nothing is added.
 */
export function addComposerFiles(chat: string, picked: readonly File[]): DirectTransferOffer | undefined {
  // In the pack it would hold up all the others.
  const empty = picked.find(({ size }) => size === 0)
  if (empty) showToast(`«${empty.name}» не отправить: файл пустой, или это папка`)
  const files = picked.filter(({ size }) => size > 0)
  const impossible = files.find(({ size }) => size > P2P_MAX_FILE_BYTES)
  if (impossible) {
    showToast(`«${impossible.name}» больше 20 ГБ – сейчас это предел прямой передачи`)
    return undefined
  }
  if (isRoomJid(chat)) {
    const tooLarge = files.find(({ size }) => size > maxAttachmentBytes)
    if (tooLarge) showToast(tooLargeText(tooLarge))
    else add(files)
    return undefined
  }
  const limit = Math.min(cachedUploadLimit() ?? MAX_ENCRYPTED_FILE_BYTES, MAX_ENCRYPTED_FILE_BYTES)
  add(files.filter(({ size }) => size <= limit))
  const [direct, ...others] = files.filter(({ size }) => size > limit)
  if (others.length > 0) showToast('Большие файлы отправляются напрямую (P2P) по одному')
  return (
    direct && {
      file: direct,
      name: direct.name || 'file',
      reason: `Файл больше лимита сервера (${formatFileBytes(limit)}) – отправим напрямую между устройствами без серверов.`,
    }
  )
}
