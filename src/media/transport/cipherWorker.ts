import type { Bytes } from '@/core/bytes'
import type { EncryptedFileKey } from '@/media/transport/encryptedLink'
import { decryptFile, encryptFile } from '@/media/transport/fileCipher'

export type CipherOrder = { secret: EncryptedFileKey } & ({ file: Blob } | { encrypted: Bytes })

const carryOut = async (order: CipherOrder) =>
  'file' in order
    ? encryptFile(await order.file.arrayBuffer(), order.secret)
    : decryptFile(order.encrypted, order.secret)

addEventListener('message', ({ data }: MessageEvent<CipherOrder>) => {
  void carryOut(data).then(
    (made) => postMessage(made, { transfer: made instanceof Blob ? [] : [made.buffer] }),
    () => postMessage(undefined),
  )
})
postMessage('ready')
