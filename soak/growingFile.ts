import { closeSync, existsSync, fstatSync, openSync, readSync } from 'node:fs'

/** Follows a file that another process writes: each call answers the whole lines that are new. */
export function newLinesOf(path: string): () => string[] {
  let read = 0
  return () => {
    if (!existsSync(path)) return []
    const file = openSync(path, 'r')
    const bytes = Buffer.alloc(fstatSync(file).size - read)
    readSync(file, bytes, 0, bytes.length, read)
    closeSync(file)
    const whole = bytes.lastIndexOf('\n') + 1
    read += whole
    return bytes.toString('utf8', 0, whole).split('\n').slice(0, -1)
  }
}
