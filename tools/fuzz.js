// Runs every test of broken and hostile input, and every simulation, with many more inputs, and with new ones.
import { spawnSync } from 'node:child_process'
import { join } from 'node:path'
import { parseArgs } from 'node:util'
import { setUp } from './setup.js'

const { values } = parseArgs({ options: { seed: { type: 'string' }, times: { type: 'string' } } })
const { seed = String(Date.now() % 100_000), times = '20' } = values

setUp({ tests: true })
const root = join(import.meta.dirname, '..')
const env = { ...process.env, FUZZ_SEED: seed, FUZZ_TIMES: times }
const failed = [
  ['vitest', 'run', 'hostile', 'simulated', '--testTimeout=0'],
  ['playwright', 'test', 'hostile'],
].filter(([program = '', ...args]) => {
  const { status } = spawnSync(join(root, 'node_modules', '.bin', program), args, { cwd: root, env, stdio: 'inherit' })
  return status !== 0
})
console.log(`seed ${seed}, ${times} times the inputs of npm test: ${failed.length > 0 ? 'FAILED' : 'passed'}`)
process.exitCode = failed.length > 0 ? 1 : 0
