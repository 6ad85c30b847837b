/*
 * Plans faults from a seed, lets the cast write while they strike, then reads all chats again and
 * again until nothing is wrong or nothing has got better for a while. Each look turns what the
 * devices and the other program show into readings, which the ledger compares with what was
 * written and with what the server witnessed. Writing has to end before the looks begin, since a
 * text counts as lost when a reader who should have it doesn't show it. The world is ended in any
 * case, and its logs keep each look and the last result.
 */
import { appendFileSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { type Cast, gather, peerOf, ROOM } from './cast'
import { ALL_FAULTS, disturb, type Fault, planFaults } from './faults'
import {
  compare,
  type Finding,
  isEarlierChange,
  isFile,
  KINDS,
  misplaced,
  outline,
  type Reading,
  unedited,
  withIds,
  type Written,
} from './ledger'
import { seededRandom } from '@/core/testing/seededRandom'
import type { Witness } from './witness'
import { createWorld } from './world'
import { startWriting, type Writing } from './writing'

export interface SoakOptions {
  /** Repeats the order of the faults, though not their timing. */
  seed: number
  /** How many texts all write together. */
  texts: number
  /** What may happen; everything without it. */
  faults?: readonly Fault[]
  say: (line: string) => void
}

export interface SoakResult {
  findings: Finding[]
  /** What happened, in one line. */
  summary: string
}

const TEXTS_FOR_A_FAULT = 40
/**
 * A short run gets more faults than its texts would earn: 200 texts make 5, raised to 9, while
 * 1000 make 25.
 */
const FEWEST_FAULTS = 9
/** So many a plain page reads back from the archive. */
const MOST_TEXTS_OF_A_PAGE = 8000
/** What is still missing when nothing has got better for that long is lost. A reconnect may take a minute. */
const SETTLING_MS = 90_000
/**
 * The console gets only the first of them; `ledger.json` holds all.
 */
const FINDINGS_TOLD = 30

/** People write to each other while a random hand disturbs them. In the end, everybody must hold every text. */
export async function soak({ seed, texts, faults = ALL_FAULTS, say }: SoakOptions): Promise<SoakResult> {
  const plan = planFaults(faults, Math.max(FEWEST_FAULTS, texts / TEXTS_FOR_A_FAULT), seededRandom(seed))
  const started = Date.now()
  const tell = (line: string) => say(`${((Date.now() - started) / 1000).toFixed(1).padStart(6)} s  ${line}`)

  const world = await createWorld(`soak-${seed}`)
  try {
    // Web pages couldn't read so long a chat back whole, and the missing part would look like
    // losses.
    const cast = await gather(world, texts > MOST_TEXTS_OF_A_PAGE ? ['desktop'] : ['desktop', 'web', 'web'])
    tell('everybody knows everybody')
    const writing = startWriting(cast, world.witness, texts, seed)
    await disturb({ world, cast, writing, plan, seed, tell })
    await writing.ended()
    tell('everything is written')

    // With both at `Infinity`, the first look can't be the last one, and any number of findings
    // counts as progress.
    let settled = Infinity
    let fewest = Infinity
    let told = ''
    let result: Awaited<ReturnType<typeof readAll>>
    let isLastLook: boolean
    do {
      await pause(1000)
      // Decided before reading, so the last look begins after the deadline has passed. Progress
      // takes the decision back: 5 findings at 0 s set the end to 90 s, and 3 at 40 s move it to
      // 130 s.
      isLastLook = Date.now() > settled
      result = await readAll(cast, writing, world.witness)
      // On a busy machine, texts that waited may still be leaving.
      if (result.findings.length < fewest) {
        fewest = result.findings.length
        settled = Date.now() + SETTLING_MS
        isLastLook = false
      }
      const seen = outline(result.findings) || 'all is right'
      // Told only when the outline changes; `looks.jsonl` gets every look.
      if (seen !== told) tell(`looked: ${seen}`)
      told = seen
      const look = { at: new Date().toISOString(), findings: result.findings }
      appendFileSync(join(world.logs, 'looks.jsonl'), `${JSON.stringify(look)}\n`)
    } while (result.findings.length > 0 && !isLastLook)
    // What was noticed along the way joins only now. No later look could mend it, so inside the
    // loop it would keep a healthy run waiting until the deadline.
    const findings = [...result.findings, ...writing.noticed()]
    writeFileSync(join(world.logs, 'ledger.json'), JSON.stringify({ ...result, findings }, null, 1))

    for (const { kind, reader, text, id } of findings.slice(0, FINDINGS_TOLD))
      say(`${kind} at ${reader}: ${text} (${id})`)
    tell(`everything is read; the logs are in ${world.logs}`)
    say(`had to hold: ${result.owed.join(', ')}`)
    say(faults.map((kind) => `${kind} ${plan.filter((fault) => fault === kind).length}`).join(', '))
    const counts = KINDS.map((kind) => `${kind} ${findings.filter((finding) => finding.kind === kind).length}`)
    return { findings, summary: [`texts ${result.written.length}`, `faults ${plan.length}`, ...counts].join(', ') }
  } finally {
    await world.end()
  }
}

/** Profanity merges no repeats, so each text counts once, by its id. */
function readingOfCarol({ carol }: Cast, written: readonly Written[], witness: Witness): Reading {
  const { texts, received, replayed } = carol.read()
  const owed = witness.roomTextsFor(carol.name)
  // Keyed by the wording before all edits, since this program may go on showing an earlier version
  // than the ledger has.
  const byText = new Map(written.map((each) => [unedited(each.text), each]))
  // The set drops repeats and keeps the order shown. Deleted texts are left out, so showing one is
  // not held against this reader.
  const readable = new Set(texts.flatMap((text) => byText.get(unedited(text)) ?? []).filter(({ deleted }) => !deleted))
  // Received but not shown in a readable form. Their rows carry no text, so `compare` finds them
  // by id and calls them unreadable if they were owed.
  const locked = written.filter((each) => !readable.has(each) && received.has(each.id ?? ''))
  const row = (id: string | undefined, text: string) => ({ id: id ?? '', text, mine: false, state: '' })
  return {
    reader: carol.name,
    rows: [...[...readable].map(({ id, text }) => row(id, text)), ...locked.map(({ id }) => row(id, ''))],
    // Of a file it shows the link.
    owes: ({ id = '', text, deleted }) => !deleted && !isFile({ text }) && owed.has(id) && !replayed.has(id),
  }
}

/** Compares what everybody shows, chat by chat. */
async function readAll(cast: Cast, writing: Writing, witness: Witness) {
  const readChat = async (inRoom: boolean): Promise<Reading[]> =>
    Promise.all(
      cast.devices.map(async (device) => {
        const chat = inRoom ? ROOM : peerOf(device)
        const shown = await device.read(chat)
        // Changes from before the device's time are locked for it and belong to no written text,
        // so `compare` would report them as unreadable.
        const rows = shown.filter((row) => !isEarlierChange(row, witness, device.since))
        await writing.lookAt(device, chat, rows)
        return { reader: device.name, rows, owes: ({ at, deleted }) => !deleted && at >= device.since }
      }),
    )
  // All devices read at once, but each finishes its direct chat before it turns to the room.
  const [direct, room] = [await readChat(false), await readChat(true)]
  // A text whose known id the server never had is owed to nobody. Files stay regardless, and so do
  // texts without an id, which then get one from any row that shows them.
  const written = withIds(
    writing.written.filter((each) => each.id === undefined || isFile(each) || witness.has(each.id)),
    [...direct, ...room].flatMap(({ rows }) => rows),
  )
  // A text sent again by hand may stand anywhere, so its rows are kept out of the check against
  // the server's order.
  const again = new Set(written.flatMap(({ again, id }) => (again && id ? [id] : [])))
  const inOneOrder = [...direct, ...room].flatMap(({ reader, rows }) =>
    misplaced(
      reader,
      rows.filter(({ id }) => !again.has(id)),
      witness,
    ),
  )
  const [inRoom, inDirect] = [written.filter((each) => each.inRoom), written.filter((each) => !each.inRoom)]
  // Added after the check against the server's order, which therefore covers the devices only; the
  // comparison below includes this reading too.
  room.push(readingOfCarol(cast, inRoom, witness))
  const findings = [
    ...direct.flatMap((reading) => compare(inDirect, reading)),
    ...room.flatMap((reading) => compare(inRoom, reading)),
    ...inOneOrder,
  ]
  const owed = room.map(({ reader, owes }) => `${reader} ${written.filter(owes).length}`)
  return { findings, owed, written, direct, room }
}
