import type { Bytes } from '@/core/bytes'
import { MAX_FETCH_BYTES } from '@/core/net/fetchPolicy'
import { buildAesgcmUrl, type EncryptedFileKey } from '@/media/transport/encryptedLink'
import { overLimit, UploadError } from '@/media/transport/uploadErrors'
import type { EncryptedUpload } from '@/xmpp/ports'

const AESGCM_TAG_BYTES = 16
/** The largest file that people can open: nobody fetches more than that with the tag added. */
export const MAX_ENCRYPTED_FILE_BYTES = MAX_FETCH_BYTES - AESGCM_TAG_BYTES

const OPAQUE = 'application/octet-stream'

/** A folder that was dropped, or a file that was moved or changed since it was picked, doesn't mend by waiting. */
async function readPicked(file: Blob): Promise<ArrayBuffer> {
  const bytes = await file.arrayBuffer().catch(() => {
    throw new UploadError('Не удалось прочитать файл. Выберите его заново; папку отправьте архивом.', {
      permanent: true,
    })
  })
  // Its tag would get it past the server, but nobody can save an empty attachment.
  if (bytes.byteLength === 0) throw new UploadError('Пустой файл', { permanent: true })
  return bytes
}

/** Makes a file unreadable for whoever stores it; its name and type stay here. */
export async function prepareEncryptedUpload(file: Blob): Promise<EncryptedUpload> {
  if (file.size > MAX_ENCRYPTED_FILE_BYTES) throw overLimit(file.size, MAX_ENCRYPTED_FILE_BYTES)
  const secret: EncryptedFileKey = {
    iv: crypto.getRandomValues(new Uint8Array(12)),
    key: crypto.getRandomValues(new Uint8Array(32)),
  }
  const key = await crypto.subtle.importKey('raw', secret.key, 'AES-GCM', false, ['encrypt'])
  const encrypted = await crypto.subtle.encrypt({ name: 'AES-GCM', iv: secret.iv }, key, await readPicked(file))
  return {
    uploadBlob: new Blob([encrypted], { type: OPAQUE }),
    uploadName: `${crypto.randomUUID()}.bin`,
    uploadMime: OPAQUE,
    finish: (getUrl) => buildAesgcmUrl(getUrl, secret),
  }
}

/** Rejects when the bytes aren't what was encrypted with that key. */
export async function decryptAesGcm(encrypted: Bytes, { iv, key }: EncryptedFileKey): Promise<Bytes> {
  const imported = await crypto.subtle.importKey('raw', key, 'AES-GCM', false, ['decrypt'])
  return new Uint8Array(await crypto.subtle.decrypt({ name: 'AES-GCM', iv }, imported, encrypted))
}
