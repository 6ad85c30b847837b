// Lets people write to each other under everything that life does to devices, lines and servers.
import { join } from 'node:path'
import { parseArgs } from 'node:util'
import { setUp } from '../tools/setup.js'

const { values } = parseArgs({
  options: {
    texts: { type: 'string' },
    seed: { type: 'string' },
    faults: { type: 'string' },
  },
})

setUp({ tests: true })
process.chdir(join(import.meta.dirname, '..'))
const { runnerImport } = await import('vite')
const { module } = await runnerImport('./soak/program.ts', { resolve: { tsconfigPaths: true } })
await module.run({
  texts: Number(values.texts ?? 200),
  seed: Number(values.seed ?? Date.now() % 100_000),
  faults: values.faults?.split(','),
})
