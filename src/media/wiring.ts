import { uploadViaHttpSlot as historyUploadSlot } from '@/crypto/ports'
import { revokeMediaObjectUrls } from '@/media/download/decryptedMedia'
import { sniffStickerType } from '@/media/stickers/stickerType'
import { prepareEncryptedUpload } from '@/media/transport/attachmentCipher'
import { uploadViaHttpSlot } from '@/media/transport/httpUpload'
import { resetUploadLimit } from '@/media/transport/uploadLimit'
import { accountReset, attachments } from '@/xmpp/ports'

/** Plugs attachments into the session and into encryption. */
export function wireMedia(): void {
  attachments.prepareUpload.connect(prepareEncryptedUpload)
  attachments.upload.connect(uploadViaHttpSlot)
  attachments.sniffStickerType.connect(sniffStickerType)
  historyUploadSlot.connect(uploadViaHttpSlot)
  accountReset.uploadLimit.connect(resetUploadLimit)
  accountReset.mediaObjectUrls.connect(revokeMediaObjectUrls)
}
