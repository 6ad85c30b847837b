import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { join } from 'node:path'
import type { Space } from './server.ts'

/** From now on the server's archive takes nothing, as with a full disk. Answers what makes room again. */
export async function fillArchive({ folder }: Space): Promise<() => Promise<unknown>> {
  const other = spawn('sqlite3', [join(folder, 'data', 'archive.sqlite')])
  other.stdin.write(".timeout 10000\nBEGIN IMMEDIATE; SELECT 'full';\n") // the server may be writing just now
  await once(other.stdout, 'data')
  return () => {
    other.stdin.end()
    return once(other, 'close')
  }
}
