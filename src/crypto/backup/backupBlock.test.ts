import { expect, it } from 'vitest'
import { type BackupBlock, decryptBackupBlock, encryptBackupBlock, openJson, sealJson } from './backupBlock'

it('opens with the password, whatever blanks stand around it, and with no other', async () => {
  const value = { привет: ['мир'] }
  const block = await sealJson('  12345678 ', value)
  expect(Object.keys(block)).toEqual(['v', 'kdf', 'iter', 'salt', 'iv', 'ct', 'gzip'])
  expect(await openJson('12345678', block)).toEqual(value)
  await expect(openJson('12345679', block)).rejects.toThrow('Неверный пароль или файл битый')
  await expect(openJson('  ', block)).rejects.toThrow('Нет пароля')
  await expect(encryptBackupBlock(' 1234567 ', new Uint8Array())).rejects.toThrow('Пароль бэкапа короче 8 символов')
})

it('reads a block that another program sealed', async () => {
  // OpenSSL's functions, without compression
  const block: BackupBlock = {
    v: 1,
    kdf: 'pbkdf2-sha256',
    iter: 10000,
    salt: 'ABEiM0RVZneImaq7zN3u/w==',
    iv: 'AAECAwQFBgcICQoL',
    ct: 'IU9AOV0JoY9XQ/hY7B5JuiJUEIOPAok/72Vb',
    gzip: false,
  }
  expect(await openJson('пароль-1', block)).toEqual({ ok: true })
})

it.each([
  [10_000, 'Неверный пароль'],
  [9_999, 'Не тот формат бэкапа'],
  [5_000_001, 'Не тот формат бэкапа'],
  [Number.NaN, 'Не тот формат бэкапа'],
])('takes a block with %i rounds: %s', async (iter, failure) => {
  const block: BackupBlock = {
    v: 1,
    kdf: 'pbkdf2-sha256',
    iter,
    salt: 'AAAA',
    iv: 'AAAAAAAAAAAAAAAA',
    ct: 'AAAA',
    gzip: false,
  }
  await expect(decryptBackupBlock('12345678', block)).rejects.toThrow(failure)
})
