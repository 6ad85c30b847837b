import buildPages from '../e2e/support/buildPages'
import { soak } from './soak'

export async function run(texts: number, seed: number): Promise<void> {
  await buildPages()
  console.log(`seed ${seed}`)
  const { findings, summary } = await soak({ seed, texts, say: console.log })
  console.log(summary)
  process.exitCode = findings.length > 0 ? 1 : 0
}
