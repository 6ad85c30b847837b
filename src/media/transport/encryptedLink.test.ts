import { expect, test } from 'vitest'
import { decryptAesGcm, MAX_ENCRYPTED_FILE_BYTES, prepareEncryptedUpload } from '@/media/transport/attachmentCipher'
import { buildAesgcmUrl, mimeFromExtension, parseAesgcmUrl } from '@/media/transport/encryptedLink'

const iv = new Uint8Array(12).fill(0xab)
const key = new Uint8Array(32).fill(1)

test('a link leads back to the file, over https, with its key', () => {
  const link = buildAesgcmUrl(' HTTP://share.test/a%20b.bin?x=1#old ', { iv, key })
  expect(link).toMatch(/^aesgcm:\/\/share\.test\/a%20b\.bin\?x=1#(ab){12}(01){32}$/)
  expect(parseAesgcmUrl(link)).toEqual({ httpsUrl: 'https://share.test/a%20b.bin?x=1', iv, key })
  expect(() => buildAesgcmUrl('https://x.test/', { iv: key, key })).toThrow('IV must be 12 bytes')
})

test.each([
  ['separated and too long', `AESGCM://x.test/f#${'AB-'.repeat(12)}${'01:'.repeat(33)}`, true],
  ['one digit short', `aesgcm://x.test/f#${'0'.repeat(87)}`, false],
  ['without a key', 'aesgcm://x.test/f', false],
  ['not an encrypted link', `https://x.test/f#${'0'.repeat(88)}`, false],
])('a key that is %s', (_case, link, opens) => {
  const parsed = parseAesgcmUrl(link)
  expect(Boolean(parsed)).toBe(opens)
  if (opens) expect(parsed).toEqual({ httpsUrl: 'https://x.test/f', iv, key })
})

test('what is uploaded says nothing of the file, and opens with the link alone', async () => {
  const file = new File(['тайна'], 'план.txt', { type: 'text/plain' })
  const upload = await prepareEncryptedUpload(file)
  expect(upload.uploadName).toMatch(/^[0-9a-f-]{36}\.bin$/)
  expect(upload.uploadBlob).toMatchObject({ size: file.size + 16, type: 'application/octet-stream' })
  const link = parseAesgcmUrl(upload.finish('https://share.test/1'))!
  const encrypted = new Uint8Array(await upload.uploadBlob.arrayBuffer())
  expect(new TextDecoder().decode(await decryptAesGcm(encrypted, link))).toBe('тайна')
  encrypted[0]! ^= 1
  await expect(decryptAesGcm(encrypted, link)).rejects.toMatchObject({ name: 'OperationError' })
})

test('a file that nobody could open is refused before it is read', async () => {
  const file = { size: MAX_ENCRYPTED_FILE_BYTES + 1 } as Blob
  await expect(prepareEncryptedUpload(file)).rejects.toMatchObject({
    message: 'Файл 256 МБ, а сервер принимает до 256 МБ. Отправьте напрямую без серверов (P2P).',
    permanent: true,
    tooLarge: true,
    maxBytes: 268435440,
  })
})

test.each([
  ['an empty file', new Blob([]), /^Пустой файл$/],
  [
    'a folder',
    { size: 4096, arrayBuffer: () => Promise.reject(new Error('NotFound')) } as Blob,
    /^Не удалось прочитать/,
  ],
])('%s is refused for good', async (_case, file, message) => {
  await expect(prepareEncryptedUpload(file)).rejects.toMatchObject({
    message: expect.stringMatching(message),
    permanent: true,
  })
})

test.each([
  ['https://x.test/A.JPG?v=1.png', 'image/jpeg'],
  ['https://x.test/a.mp3', 'audio/mpeg'],
  ['https://x.test/constructor', undefined],
])('%s is of type %s', (url, mime) => expect(mimeFromExtension(url)).toBe(mime))
