import { expect, test } from '@playwright/test'
import { soak } from '../soak/soak'

test('nothing is lost or shown twice while lines break and pages are reloaded and killed', async () => {
  test.setTimeout(300_000) // half a minute, when the machine has nothing else to do
  const lines: string[] = []
  const { findings } = await soak({
    seed: 8,
    texts: 50,
    faults: ['cut', 'reload', 'kill'],
    say: (line) => lines.push(line),
  })
  expect(findings, lines.join('\n')).toEqual([])
})
