// Lets people write, talk and stay away under everything that life does to devices, lines and servers.
import { cpus } from 'node:os'
import { join } from 'node:path'
import { parseArgs } from 'node:util'
import { setUp } from '../tools/setup.js'

const { values } = parseArgs({
  options: {
    texts: { type: 'string' },
    voices: { type: 'string' },
    seed: { type: 'string' },
    faults: { type: 'string' },
    away: { type: 'boolean' },
    reader: { type: 'string' },
    life: { type: 'boolean' },
    hours: { type: 'string' },
    steps: { type: 'string' },
    model: { type: 'string' },
    processes: { type: 'string' },
  },
})

setUp({ tests: true })
// The programs below, the logs and `node_modules` are found by paths relative to the project's
// root.
process.chdir(join(import.meta.dirname, '..'))
/**
 * A static import would load Vite before `setUp` has run.
 */
const { runnerImport } = await import('vite')
/**
 * Without `--seed`, the last five digits of the clock in milliseconds.
 */
const seed = Number(values.seed ?? Date.now() % 100_000)
/**
 * Vite loads the TypeScript program and resolves the `@/` paths from tsconfig; each program
 * exports a `run`.
 */
const run = async (/** @type {string} */ program, /** @type {object} */ options) =>
  (await runnerImport(program, { resolve: { tsconfigPaths: true } })).module.run(options)

// Only one program runs: `--life` goes before `--away`, and that before `--voices`.
if (values.life) {
  // Given options are strings and the defaults are numbers, hence `Number` on each. Eight
  // processors make four processes.
  const { hours = 1, steps = 300, model, processes = cpus().length / 2 } = values
  const options = { hours: Number(hours), steps: Number(steps), processes: Number(processes), model, seed }
  process.exitCode = (await run('./soak/lives.ts', options)) > 0 ? 1 : 0
} else if (values.away) await run('./soak/away.ts', { texts: Number(values.texts ?? 1500), reader: values.reader })
else if (values.voices) await run('./soak/voices.ts', { faults: Number(values.voices), seed })
else await run('./soak/program.ts', { texts: Number(values.texts ?? 200), seed, faults: values.faults?.split(',') })
