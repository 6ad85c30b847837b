// One private server for all unit tests that want a real one. Vitest starts it only when such a test runs.
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { listen } from '../devshell/pageServer.js'
import { portBlocks } from './portBlocks.js'
import { startSpace } from './server.js'

export default async function setup(): Promise<() => Promise<void>> {
  const claim = await listen((_request, response) => response.end(), portBlocks())
  const folder = mkdtempSync(join(tmpdir(), 'space-'))
  const space = await startSpace({ folder, port: claim.port + 1, forTests: true })
  process.env.SPACE_PORT = String(space.port) // the tests' threads inherit it
  return async () => {
    await space.stop()
    await claim.stop()
    rmSync(folder, { recursive: true, force: true })
  }
}
