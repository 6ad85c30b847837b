import { writeFileSync } from 'node:fs'
import { cpus, totalmem } from 'node:os'
import buildPages from '../e2e/support/buildPages'
import { bigGroup } from './bigGroup'
import { createDesk, type Desk } from './desk'
import { firstVisit } from './firstVisit'
import { idle } from './idle'
import { longChat } from './longChat'
import { manyChats } from './manyChats'
import { type Row, tableOf } from './row'
import { weekAway } from './weekAway'

const measurements: Record<string, (desk: Desk) => Promise<Row[]>> = {
  weekAway,
  bigGroup,
  longChat,
  manyChats,
  firstVisit,
  idle,
}

/** @param names only these; the table is written down only when all were measured */
export async function bench(names: readonly string[]): Promise<void> {
  await buildPages()
  const rows: Row[] = []
  for (const [name, measure] of Object.entries(measurements)) {
    if (names.length > 0 && !names.includes(name)) continue
    const desk = await createDesk()
    try {
      rows.push(...(await measure(desk)))
    } finally {
      await desk.end()
    }
    console.log(`${name} is measured`)
  }
  console.log(tableOf(rows))
  if (names.length > 0) return
  const machine = `${cpus().length} × ${cpus()[0]?.model.trim()}, ${Math.round(totalmem() / 2 ** 30)} GB`
  const date = new Date().toISOString().slice(0, 10)
  writeFileSync(
    'bench/README.md',
    `# What must be fast\n\nWritten by \`npm run bench\`: medians of at least five runs, in Chromium, against the local service.\nMeasured on ${date} (${machine}).\n\n${tableOf(rows)}\n`,
  )
}
