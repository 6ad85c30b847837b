// The files that the shell keeps for the program, all in one folder.
import { createCipheriv, createDecipheriv, randomBytes } from 'node:crypto'
import { closeSync, existsSync, fsyncSync, mkdirSync, openSync, readFileSync, renameSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'

/** A name for an address or a chat: letters, digits, "-" and "_" only. */
export const fileNameFor = (text: string): string => Buffer.from(text, 'utf8').toString('base64url')

/** Whoever reads the file, also after a crash, finds the old content or the new, never a part. */
export function writeWhole(file: string, content: string | Uint8Array): void {
  mkdirSync(dirname(file), { recursive: true })
  const handle = openSync(`${file}.new`, 'w', 0o600)
  try {
    writeFileSync(handle, content)
    fsyncSync(handle)
  } finally {
    closeSync(handle)
  }
  renameSync(`${file}.new`, file)
}

/** Nothing when the file isn't there. */
export function readJson(file: string): unknown {
  return existsSync(file) ? JSON.parse(readFileSync(file, 'utf8')) : undefined
}

/** Keeps secrets unreadable for whoever gets the files without this folder's key. */
export function secretBox(folder: string): { seal(value: unknown): string; open(sealed: string): unknown } {
  const keyFile = join(folder, 'key')
  const key = () => {
    if (!existsSync(keyFile)) writeWhole(keyFile, randomBytes(32))
    return readFileSync(keyFile)
  }
  return {
    seal(value) {
      const iv = randomBytes(12)
      const cipher = createCipheriv('aes-256-gcm', key(), iv)
      const sealed = Buffer.concat([cipher.update(JSON.stringify(value), 'utf8'), cipher.final()])
      return Buffer.concat([iv, cipher.getAuthTag(), sealed]).toString('base64')
    },
    open(text) {
      const bytes = Buffer.from(text, 'base64')
      const decipher = createDecipheriv('aes-256-gcm', key(), bytes.subarray(0, 12))
      decipher.setAuthTag(bytes.subarray(12, 28))
      return JSON.parse(Buffer.concat([decipher.update(bytes.subarray(28)), decipher.final()]).toString('utf8'))
    },
  }
}
