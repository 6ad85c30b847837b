/*
 * Runs the chosen measurements one after another on a single prepared desk, prints a table after
 * each, and after a full run writes the combined table to the Markdown report. The pages are built
 * once, before the first measurement, and the rows gather in one array that feeds both the report
 * and the exit code. A missed goal doesn't stop the run, but an exception does, and then no report
 * is written.
 */
import { execFileSync } from 'node:child_process'
import { writeFileSync } from 'node:fs'
import { availableParallelism, cpus, totalmem, type } from 'node:os'
import buildPages from '../e2e/support/buildPages'
import { bigGroup } from './bigGroup'
import { cabinChat } from './cabinChat'
import { callWindow } from './callWindow'
import { cabinVoice } from './cabinVoice'
import { dancers } from './dancers'
import { type Desk, withDesk } from './desk'
import { disk } from './disk'
import { firstSound } from './firstSound'
import { firstVisit } from './firstVisit'
import { idle } from './idle'
import { listening } from './listening'
import { longChat } from './longChat'
import { manyCabins } from './manyCabins'
import { manyChats } from './manyChats'
import { manyHearts } from './manyHearts'
import { manyNotes } from './manyNotes'
import { remoteDesktop } from './remoteDesktop'
import { type Row, RUNS, tableOf } from './row'
import { openChat } from './openChat'
import { quickSend } from './quickSend'
import { together } from './together'
import { weekAway } from './weekAway'

const REPORT = 'bench/README.md'

/**
 * The keys serve as the names a caller may pass, as the order of a full run and as the list of
 * parts in the report. A function that takes no desk fits here too.
 */
const measurements: Record<string, (desk: Desk) => Promise<Row[]>> = {
  weekAway,
  manyHearts,
  bigGroup,
  quickSend,
  longChat,
  openChat,
  cabinChat,
  cabinVoice,
  dancers,
  manyCabins,
  manyChats,
  manyNotes,
  firstVisit,
  idle,
  listening,
  firstSound,
  callWindow,
  disk,
  together,
  remoteDesktop,
}

/** @param names only these; the table is written down only when all were measured */
export async function bench(names: readonly string[]): Promise<void> {
  // Checked before the build, so that a misspelt name fails before any slow work begins.
  const unknown = names.filter((name) => !(name in measurements))
  if (unknown.length > 0) throw new Error(`Not among ${Object.keys(measurements).join(', ')}: ${unknown.join(', ')}`)
  console.debug = () => {} // the friends' ratchets talk
  await buildPages()
  const rows: Row[] = []
  await withDesk(async (desk) => {
    // An empty list stands for all. Given names run in the order given, and one that is given
    // twice is measured twice.
    for (const name of names.length > 0 ? names : Object.keys(measurements)) {
      const started = performance.now()
      const measured = await measurements[name]!(desk)
      console.log(`${name} took ${Math.round((performance.now() - started) / 1000)} s\n${tableOf(measured)}`)
      rows.push(...measured)
    }
  })
  if (names.length === 0) writeReport(rows)
  // Unlike process.exit, this lets output under way finish, and the report is already saved by
  // then.
  if (rows.some(({ reached }) => !reached)) process.exitCode = 1
}

function writeReport(rows: readonly Row[]): void {
  const machine = `${availableParallelism()} cores of ${cpus()[0]?.model.trim()}, ${Math.round(totalmem() / 2 ** 30)} GB, ${type()}`
  // The date is that of UTC, so it can differ from the local one around midnight.
  const date = new Date().toISOString().slice(0, 10)
  const names = Object.keys(measurements).map((name) => `\`${name}\``)
  // The uptime counts from the start of the process, so the minutes include the build and the
  // preparation of the desk.
  const text = `# What must be fast

Written by \`npm run bench\`, on ${date}: ${machine}, headless Chromium. The run took ${Math.round(process.uptime() / 60)} minutes.

${tableOf(rows)}

Machines differ, so a figure counts as its ratio to another one of the same run. Both are medians of at least ${RUNS} runs; of the longest tasks the worst run counts. A missed goal is a finding about the program.

The production build runs in \`devshell/\` against the local service with its stock file storage; only the first visit is the plain web page's. The key store holds 8,000 cached keys and 100 sessions, as after a year. The folders of server, shell and browser are prepared once and copied for each run, since a key opens a message only once.

\`npm run bench -- longChat\` measures one part and leaves this file alone. The parts: ${names.join(', ')}.
`
  writeFileSync(REPORT, text)
  execFileSync(process.execPath, ['node_modules/oxfmt/bin/oxfmt', REPORT]) // or the format check fails on the table
}
