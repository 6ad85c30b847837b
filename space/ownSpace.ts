/*
 * Starts a server in a fresh temporary folder, filled by the caller if need be, and takes it down
 * when the calling test finishes.
 */
import { mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { onTestFinished } from 'vitest'
import { listen } from '../devshell/pageServer.ts'
import { portBlocks } from './portBlocks.ts'
import { type Space, startSpace } from './server.ts'

/** A server for one unit test alone. `prepare` may fill its folder. */
export async function ownSpace(prepare?: (folder: string) => void): Promise<Space> {
  const folder = mkdtempSync(join(tmpdir(), 'space-'))
  prepare?.(folder)
  // Holding the first port reserves the whole block: with 15_300 claimed, the server gets 15_301.
  const claim = await listen((_request, response) => response.end(), portBlocks())
  const space = await startSpace({ folder, port: claim.port + 1, forTests: true })
  onTestFinished(async () => {
    await space.stop()
    await claim.stop()
    rmSync(folder, { recursive: true, force: true })
  })
  return space
}
