import type { EncryptedFileKey } from '@/media/transport/encryptedLink'

export async function encryptFile(content: ArrayBuffer, secret: EncryptedFileKey): Promise<Blob> {
  const key = await crypto.subtle.importKey('raw', secret.key, 'AES-GCM', false, ['encrypt'])
  const encrypted = await crypto.subtle.encrypt({ name: 'AES-GCM', iv: secret.iv }, key, content)
  return new Blob([encrypted], { type: 'application/octet-stream' })
}
