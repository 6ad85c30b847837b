// Measures what must be fast, each figure beside another one of the same run, and writes the table down.
import { join } from 'node:path'
import { setUp } from '../tools/setup.js'

setUp({ tests: true })
process.chdir(join(import.meta.dirname, '..'))
const { runnerImport } = await import('vite')
const { module } = await runnerImport('./bench/bench.ts', { resolve: { tsconfigPaths: true } })
await module.bench(process.argv.slice(2))
