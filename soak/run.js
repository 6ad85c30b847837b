// Lets people write or talk to each other under everything that life does to devices, lines and servers.
import { join } from 'node:path'
import { parseArgs } from 'node:util'
import { setUp } from '../tools/setup.js'

const { values } = parseArgs({
  options: {
    texts: { type: 'string' },
    voices: { type: 'string' },
    seed: { type: 'string' },
    faults: { type: 'string' },
  },
})

setUp({ tests: true })
process.chdir(join(import.meta.dirname, '..'))
const { runnerImport } = await import('vite')
const seed = Number(values.seed ?? Date.now() % 100_000)
const load = async (/** @type {string} */ path) =>
  (await runnerImport(path, { resolve: { tsconfigPaths: true } })).module

if (values.voices) await (await load('./soak/voices.ts')).run({ faults: Number(values.voices), seed })
else
  await (
    await load('./soak/program.ts')
  ).run({
    texts: Number(values.texts ?? 200),
    seed,
    faults: values.faults?.split(','),
  })
