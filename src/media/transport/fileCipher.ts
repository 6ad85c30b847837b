import type { Bytes } from '@/core/bytes'
import type { EncryptedFileKey } from '@/media/transport/encryptedLink'

const importKey = ({ key }: EncryptedFileKey, usage: KeyUsage) =>
  crypto.subtle.importKey('raw', key, 'AES-GCM', false, [usage])

export async function encryptFile(content: ArrayBuffer, secret: EncryptedFileKey): Promise<Blob> {
  const key = await importKey(secret, 'encrypt')
  const encrypted = await crypto.subtle.encrypt({ name: 'AES-GCM', iv: secret.iv }, key, content)
  return new Blob([encrypted], { type: 'application/octet-stream' })
}

export async function decryptFile(encrypted: Bytes, secret: EncryptedFileKey): Promise<Bytes> {
  const key = await importKey(secret, 'decrypt')
  return new Uint8Array(await crypto.subtle.decrypt({ name: 'AES-GCM', iv: secret.iv }, key, encrypted))
}
