import type { EncryptedFileKey } from '@/media/transport/encryptedLink'
import { encryptFile } from '@/media/transport/encryptFile'

export interface EncryptionOrder {
  file: Blob
  secret: EncryptedFileKey
}

/** Answers with the encrypted file, or with nothing. */
addEventListener('message', ({ data: { file, secret } }: MessageEvent<EncryptionOrder>) => {
  void file
    .arrayBuffer()
    .then((content) => encryptFile(content, secret))
    .catch(() => undefined)
    .then((encrypted) => postMessage(encrypted))
})
