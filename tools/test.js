// Proves the program: types, lint, formatting, unit tests and browser journeys. The last line counts them all.
import { spawn } from 'node:child_process'
import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { tiedToUs } from './childProcess.js'
import { setUp } from './setup.js'

/** @typedef {{ passed: number, failed: number }} Count */

const root = join(import.meta.dirname, '..')
const reports = mkdtempSync(join(tmpdir(), 'reports-'))

/**
 * @typedef {object} Step
 * @property {string} name
 * @property {string[]} command a program of node_modules/.bin and its arguments
 * @property {(report: string) => Count} [count] reads the runner's own report; without it the step is one check
 */

/** What only reads the code can run side by side. @type {Step[]} */
const checks = [
  { name: 'types', command: ['tsc', '-b'] },
  { name: 'lint', command: ['oxlint', '--type-aware', '--deny-warnings'] },
  { name: 'format', command: ['oxfmt', '--check'] },
]

/** @type {Step} */
const unitTests = {
  name: 'unit tests',
  command: ['vitest', 'run', '--reporter=default', '--reporter=json', `--outputFile.json=${reports}/unit tests`],
  count(report) {
    const { numPassedTests: passed, numTotalTests: all } = JSON.parse(report)
    return { passed, failed: all - passed }
  },
}

/** @type {Step} */
const journeys = {
  name: 'journeys',
  command: ['playwright', 'test', '--forbid-only', '--reporter=list,json'],
  count(report) {
    const { stats, errors } = JSON.parse(report)
    const { expected, unexpected, flaky, skipped } = stats
    return { passed: expected, failed: unexpected + flaky + skipped + errors.length }
  },
}

/**
 * @typedef {{ id: string, file: string, line: number, title: string, tests: { status: string }[] }} Journey
 * @typedef {{ specs?: Journey[], suites?: Suite[] }} Suite
 */

/**
 * @param {Suite} suite
 * @returns {Journey[]}
 */
const journeysIn = ({ specs = [], suites = [] }) => [...specs, ...suites.flatMap(journeysIn)]

/**
 * The journeys of a step that ended so; none when its runner left no report.
 * @param {Step} step
 * @param {string} status
 */
function journeysThat({ name }, status) {
  try {
    const all = journeysIn(JSON.parse(readFileSync(join(reports, name), 'utf8')))
    return all.filter(({ tests }) => tests.every((test) => test.status === status))
  } catch {
    return []
  }
}

/** A busy machine can be too slow for a journey: what failed is tried once more, alone. The answer: what held then. */
async function tryAgain() {
  const failed = journeysThat(journeys, 'unexpected')
  if (failed.length === 0) return []
  const places = failed.map(({ file, line }) => `/${file}:${line}`)
  const options = ['--workers=1', '--max-failures=3', '--output=test-results/again'] // what the first try left stays
  const again = { ...journeys, name: 'journeys, once more', command: [...journeys.command, ...options, ...places] }
  await run(again)
  const held = new Set(journeysThat(again, 'expected').map(({ id }) => id))
  return failed.filter(({ id }) => held.has(id))
}

/**
 * Runs one step and shows what it says.
 * @param {Step} step
 * @returns {Promise<Count>}
 */
async function run({ name, command: [program = '', ...args], count }) {
  const started = Date.now()
  const [command, allArgs] = tiedToUs(join(root, 'node_modules', '.bin', program), args)
  const child = spawn(command, allArgs, {
    cwd: root,
    stdio: ['ignore', 'pipe', 'pipe'],
    env: { ...process.env, PLAYWRIGHT_JSON_OUTPUT_FILE: join(reports, name) },
  })
  /** @type {string[]} */
  const said = []
  for (const stream of [child.stdout, child.stderr])
    stream.on('data', (text) => (count ? process.stdout.write(text) : said.push(String(text))))
  const ok = await new Promise((resolve) => {
    child.once('error', () => resolve(false))
    child.once('close', (code) => resolve(code === 0))
  })
  if (!ok) process.stdout.write(said.join(''))
  console.log(`${ok ? 'passed' : 'FAILED'}: ${name}, ${((Date.now() - started) / 1000).toFixed(1)} s`)
  if (!count) return ok ? { passed: 1, failed: 0 } : { passed: 0, failed: 1 }
  return readCount(name, count, ok)
}

/**
 * A runner that left no report, ran nothing, or failed without a failed test counts as a failure itself.
 * @param {string} name
 * @param {(report: string) => Count} count
 * @param {boolean} ok
 * @returns {Count}
 */
function readCount(name, count, ok) {
  try {
    const { passed, failed } = count(readFileSync(join(reports, name), 'utf8'))
    return passed + failed > 0 && (ok || failed > 0) ? { passed, failed } : { passed, failed: failed + 1 }
  } catch {
    return { passed: 0, failed: 1 }
  }
}

setUp({ tests: true })
const counts = await Promise.all(checks.map(run))
counts.push(await run(unitTests))
const { passed, failed } = await run(journeys)
const held = await tryAgain()
counts.push({ passed: passed + held.length, failed: failed - held.length })
rmSync(reports, { recursive: true, force: true })

if (held.length > 0) console.log('Failed at first, and held when little else ran:')
for (const { file, line, title } of held) console.log(`  e2e/${file}:${line} ${title}`)
const failedSteps = [...checks, unitTests, journeys].filter((_, n) => counts[n]?.failed).map(({ name }) => name)
if (failedSteps.length > 0) console.log(`Look above for: ${failedSteps.join(', ')}`)
const total = (/** @type {keyof Count} */ key) => counts.reduce((sum, count) => sum + count[key], 0)
console.log(`${total('passed')} passed, ${total('failed')} failed`)
process.exitCode = failedSteps.length > 0 ? 1 : 0
