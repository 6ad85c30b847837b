import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { type Cast, gather } from './cast'
import type { Device } from './device'
import { disturb, type Fault } from './faults'
import { compare, type Finding } from './ledger'
import type { Row } from './readRows'
import { type Random, seededRandom } from './random'
import { createWorld } from './world'

export interface SoakOptions {
  /** Repeats the order of the faults, though not their timing. */
  seed: number
  /** How many texts all write together. */
  texts: number
  /** What may happen; everything without it. */
  faults?: readonly Fault[]
  /** Whether they share a room too. */
  withRoom?: boolean
  /** Whether each of them signs in on a further device along the way. */
  newDevices?: boolean
  say: (line: string) => void
}

export interface SoakResult {
  findings: Finding[]
  /** What happened, in one line. */
  summary: string
}

/** Everything is there within that time once all have written, or it is lost. */
const SETTLING_MS = 90_000

/** People write to each other while random hands disturb them. In the end, everybody must hold every text. */
export async function soak(options: SoakOptions): Promise<SoakResult> {
  const { seed, texts, faults, withRoom = false, newDevices = false, say } = options
  const world = await createWorld()
  const folder = join('test-results', `soak-${seed}`)
  let devices: readonly Device[] = []
  const started = Date.now()
  const tell = (line: string) => say(`${((Date.now() - started) / 1000).toFixed(1).padStart(6)} s  ${line}`)
  try {
    const cast = await gather(world, { withRoom })
    devices = cast.devices
    tell('everybody knows everybody')
    const struck = await disturb({ world, devices: cast.devices, seed, faults, tell }, async () => {
      const begin = (device: Device, place: number) => writeOn(cast, device, texts, seededRandom(seed + place))
      const writing = cast.devices.map(begin)
      if (newDevices) writing.push(...newDevicesDuring(cast, texts, begin, tell))
      await Promise.allSettled(writing) // whoever fails must not leave the others writing
      await Promise.all(writing)
    })
    tell('everything is written')

    let findings = await readAll(cast)
    for (const until = Date.now() + SETTLING_MS; findings.length > 0 && Date.now() < until;) {
      await pause(1000)
      findings = await readAll(cast)
    }
    if (findings.length > 0) explain(findings, devices, say)
    const count = (kind: Finding['kind']) => `${kind} ${findings.filter((finding) => finding.kind === kind).length}`
    const counts = (['out of order', 'wrong claim', 'lost', 'twice', 'unreadable'] as const).map(count)
    return { findings, summary: [`texts ${cast.written.length}`, `faults ${struck}`, ...counts].join(', ') }
  } finally {
    mkdirSync(folder, { recursive: true })
    for (const { name, log } of devices) writeFileSync(join(folder, `${name}.log`), log.join('\n'))
    await world.end()
  }
}

/** Mostly people write now and then, sometimes several lines at once. */
const betweenTexts = (random: Random) => (random.next() < 0.3 ? random.between(0, 100) : random.between(300, 1500))

/** One person after a quarter of the texts, the other after half of them. */
const newDevicesDuring = (
  cast: Cast,
  texts: number,
  begin: (device: Device, place: number) => Promise<void>,
  tell: (line: string) => void,
): Promise<void>[] =>
  cast.devices.map(async ({ person }, place) => {
    while (cast.written.length < (texts * (place + 1)) / 4) await pause(200)
    const device = await cast.addDevice(person)
    tell(`${device.name} is new`)
    await begin(device, cast.devices.length)
  })

/** Writes now into one chat and now into another, until all have written enough together. */
async function writeOn(cast: Cast, device: Device, texts: number, random: Random): Promise<void> {
  for (let n = 1; cast.written.length < texts; n++) {
    await cast.write(device, random.pick(cast.chatsOf(device)), `${device.name} ${n}`)
    await pause(betweenTexts(random))
  }
}

/** Compares what all devices show, chat by chat. */
async function readAll(cast: Cast): Promise<Finding[]> {
  const readings = await Promise.all(
    cast.devices.map(async (device) => {
      const chats: { inRoom: boolean; reader: string; since: number; rows: Row[] }[] = []
      for (const [place, chat] of cast.chatsOf(device).entries())
        chats.push({ inRoom: place > 0, reader: device.name, since: device.since, rows: await device.read(chat) })
      return chats
    }),
  )
  return [false, true].flatMap((inRoom) =>
    compare(
      cast.written.filter((text) => text.inRoom === inRoom),
      readings.flat().filter((reading) => reading.inRoom === inRoom),
    ),
  )
}

/** Shows what the programs themselves said about the texts in question. The whole logs lie in `test-results`. */
function explain(findings: readonly Finding[], devices: readonly Device[], say: (line: string) => void) {
  for (const { kind, reader, text, id } of findings.slice(0, 20)) {
    say(`${kind} at ${reader}: ${text}`)
    if (!id) continue
    for (const device of devices)
      for (const line of device.log.filter((each) => each.includes(id)).slice(0, 10)) say(`    ${device.name} ${line}`)
  }
}
