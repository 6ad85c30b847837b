// Lets people write to each other under everything that life does to devices, lines and servers.
import { join } from 'node:path'
import { parseArgs } from 'node:util'
import { setUp } from '../tools/setup.js'

const { values } = parseArgs({ options: { texts: { type: 'string' }, seed: { type: 'string' } } })

setUp({ tests: true })
process.chdir(join(import.meta.dirname, '..'))
const { runnerImport } = await import('vite')
const { module } = await runnerImport('./soak/program.ts')
await module.run(Number(values.texts ?? 200), Number(values.seed ?? Date.now() % 100_000))
