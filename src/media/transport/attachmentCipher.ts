import type { Bytes } from '@/core/bytes'
import { MAX_FETCH_BYTES } from '@/core/net/fetchPolicy'
import type { CipherOrder } from '@/media/transport/cipherWorker'
import { buildAesgcmUrl, type EncryptedFileKey } from '@/media/transport/encryptedLink'
import { decryptFile, encryptFile } from '@/media/transport/fileCipher'
import { overLimit, UploadError } from '@/media/transport/uploadErrors'
import type { EncryptedUpload } from '@/xmpp/ports'

const AESGCM_TAG_BYTES = 16
/** The largest file that people can open: nobody fetches more than that with the tag added. */
export const MAX_ENCRYPTED_FILE_BYTES = MAX_FETCH_BYTES - AESGCM_TAG_BYTES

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

/** Browsers encrypt and decrypt in one piece, and a page stands still meanwhile: for seconds with a film. */
const LARGE_BYTES = 8 * 1024 * 1024

/**
 * Undefined when that fails. The worker's own file may be gone from the server: nothing is handed over before it is
 * there.
 */
async function inWorker<T>(order: CipherOrder, transfer: Transferable[] = []): Promise<T | undefined> {
  const worker = new Worker(new URL('./cipherWorker.ts', import.meta.url), { type: 'module' })
  const nextWord = () =>
    new Promise<unknown>((resolve) => {
      worker.onmessage = ({ data }) => resolve(data)
      worker.onerror = () => resolve(undefined)
    })
  try {
    if (!(await nextWord())) return undefined
    worker.postMessage(order, transfer)
    return (await nextWord()) as T | undefined
  } finally {
    worker.terminate()
  }
}

/** Makes a file unreadable for whoever stores it; its name and type stay here. */
export async function prepareEncryptedUpload(file: Blob): Promise<EncryptedUpload> {
  if (file.size > MAX_ENCRYPTED_FILE_BYTES) throw overLimit(file.size, MAX_ENCRYPTED_FILE_BYTES)
  const secret: EncryptedFileKey = {
    iv: crypto.getRandomValues(new Uint8Array(12)),
    key: crypto.getRandomValues(new Uint8Array(32)),
  }
  const encrypted = file.size > LARGE_BYTES ? await inWorker<Blob>({ file, secret }) : undefined
  return {
    uploadBlob: encrypted ?? (await encryptFile(await readPicked(file), secret)),
    uploadName: `${crypto.randomUUID()}.bin`,
    uploadMime: 'application/octet-stream',
    finish: (getUrl) => buildAesgcmUrl(getUrl, secret),
  }
}

/** Rejects when the bytes aren't what was encrypted with that key. Large ones are used up. */
export async function decryptAesGcm(encrypted: Bytes, { iv, key }: EncryptedFileKey): Promise<Bytes> {
  const secret = { iv, key }
  const isLarge = encrypted.length > LARGE_BYTES
  const plain = isLarge ? await inWorker<Bytes>({ encrypted, secret }, [encrypted.buffer]) : undefined
  return plain ?? decryptFile(encrypted, secret) // what was handed over is empty here, and rejects
}
