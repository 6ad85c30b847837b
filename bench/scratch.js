/*
 * Loads scratchCabin.ts through Vite from the project's root and runs it.
 */
import { join } from 'node:path'
process.chdir(join(import.meta.dirname, '..'))
const { runnerImport } = await import('vite')
const { module } = await runnerImport('./bench/scratchCabin.ts', { resolve: { tsconfigPaths: true } })
await module.run()
