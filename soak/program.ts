/*
 * Runs one soak, telling its seed first, and turns any finding into exit code 1.
 */
import { soak, type SoakOptions } from './soak'

export async function run(options: Omit<SoakOptions, 'say'>): Promise<void> {
  console.log(`seed ${options.seed}`)
  const { findings, summary } = await soak({ ...options, say: console.log })
  console.log(summary)
  process.exitCode = findings.length > 0 ? 1 : 0
}
