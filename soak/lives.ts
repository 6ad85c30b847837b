/* Long lives with a model beside them, always new ones, until the time is over. */
import { spawn } from 'node:child_process'
import { appendFileSync, mkdirSync, readdirSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { tiedToUs } from '../tools/childProcess.js'

/** One process lives so many, then the next one begins afresh. */
const LIVES = 5
const ENDING = '.space.test.ts'
const FOLDER = join('src', 'shell', 'lives')

/**
 * What a test process reports as JSON after `lived: `. An empty `finding` means that the life
 * ended well.
 */
interface Lived {
  seed: number
  steps: number
  finding: string
}

export interface LifeOptions {
  hours: number
  seed: number
  steps: number
  /** One of the files there, without its ending; all of them without it. */
  model?: string
  processes: number
}

/** Answers how many findings there were. */
export async function run({ hours, seed, steps, model, processes }: LifeOptions): Promise<number> {
  const models = readdirSync(FOLDER)
    .map((file) => file.replace(ENDING, ''))
    .filter((name) => !model || name === model)
  // Without this, a mistyped model would leave the workers nothing to pick from.
  if (models.length === 0) throw new Error(`There is no model "${model}" in ${FOLDER}`)
  const logs = join('.data', `lives-${seed}`)
  // A run with the same seed starts with an empty folder, so the logs of the last one are gone.
  rmSync(logs, { recursive: true, force: true })
  mkdirSync(logs, { recursive: true })
  const until = Date.now() + hours * 3_600_000
  const results = new Map(models.map((name) => [name, { lives: 0, steps: 0, findings: 0 }]))
  console.log(`${models.join(', ')}: lives from seed ${seed} on, their stories go to ${logs}`)

  // Counts one life for its model. Each life goes to the console, but only one with a finding is
  // also kept in `findings.txt`.
  const note = (name: string, { seed: own, steps: lived, finding }: Lived) => {
    const result = results.get(name)!
    result.lives++
    result.steps += lived
    const text = `${name}, seed ${own}: ${lived} steps${finding && `, then something was wrong\n${finding}\n`}`
    console.log(text)
    if (!finding) return
    result.findings++
    appendFileSync(join(logs, 'findings.txt'), `${text}\n`)
  }

  let next = seed
  const live = (name: string): Promise<void> => {
    // The seed expression moves `next` on and yields its old value: from 100, the processes get
    // 100, 105, 110. It runs before anything is awaited, so parallel workers never share seeds.
    const env = {
      ...process.env,
      FUZZ_SEED: String((next += LIVES) - LIVES),
      FUZZ_TIMES: String(LIVES),
      LIFE_STEPS: String(steps),
      LIFE_ENDS: String(until),
      SHORTEN_MINUTES: process.env.SHORTEN_MINUTES ?? '10',
      NO_COLOR: '1',
    }
    const file = join(FOLDER, name + ENDING)
    const [command, args] = tiedToUs(join('node_modules', '.bin', 'vitest'), ['run', file, '--silent=false'])
    const child = spawn(command, args, { env, stdio: ['ignore', 'pipe', 'pipe'] })
    for (const stream of [child.stdout, child.stderr])
      createInterface(stream).on('line', (line) => {
        const lived = /lived: (\{.*)/.exec(line)?.[1] // a failed test also shows the line that says so
        if (lived) note(name, JSON.parse(lived) as Lived)
        else appendFileSync(join(logs, `${name}.log`), `${line}\n`)
      })
    // Resolves however the process ended, so a failed test doesn't stop its worker; only the
    // reported lines count as findings. `close` comes after both output streams have ended.
    return new Promise((resolve) => child.once('close', () => resolve()))
  }
  // Worker `at` begins with model `at` and goes round the list, so with three models worker 1
  // takes the second, the third, then the first. The time is checked only between processes;
  // `LIFE_ENDS` tells a running one when to stop.
  const work = async (first: number) => {
    for (let turn = first; Date.now() < until; turn++) await live(models[turn % models.length]!)
  }
  // Half of an odd number of processors is a fraction: 3.5 becomes 3 workers, and 0.5 still gives
  // one.
  await Promise.all(Array.from({ length: Math.max(1, Math.floor(processes)) }, (_, at) => work(at)))

  for (const [name, { lives, steps: lived, findings }] of results)
    console.log(`${name}: ${lives} lives, ${lived} steps, ${findings} findings`)
  return [...results.values()].reduce((sum, { findings }) => sum + findings, 0)
}
