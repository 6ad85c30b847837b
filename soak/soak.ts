import { mkdirSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { confirmDevices } from '../e2e/support/devices'
import { signIn } from '../e2e/support/signIn'
import { domain } from '../space/server'
import { type Device, openDevice } from './device'
import { compare, type Finding, type Written } from './ledger'
import { type Random, seededRandom } from './random'
import { createWorld, type World } from './world'

export interface SoakOptions {
  /** Repeats the order of the faults, though not their timing. */
  seed: number
  /** How many texts all write together. */
  texts: number
  /** What may happen; everything without it. */
  faults?: readonly DeedName[]
  say: (line: string) => void
}

export interface SoakResult {
  findings: Finding[]
  /** What happened, in one line. */
  summary: string
}

/** Everything is there within that time once all have written, or it is lost. */
const SETTLING_MS = 90_000

type Deed = (device: Device, random: Random) => Promise<unknown>

/** What life does to devices, lines and servers. */
const deeds = (world: World) =>
  ({
    cut: (device) => world.space.control('cut', addressOf(device)),
    reload: (device) => device.reload(),
    kill: (device) => device.kill(),
    async freeze(_device, random) {
      world.space.freeze()
      await pause(random.between(1000, 50_000)) // a frozen server is noticed after up to 40 s
      world.space.thaw()
    },
    restart: () => world.restartSpace(),
    sleep: (device, random) =>
      device.sleep(random.between(1000, 90_000), () => world.space.control('cut', addressOf(device))),
  }) satisfies Record<string, Deed>

export type DeedName = keyof ReturnType<typeof deeds>

const addressOf = ({ person }: Device) => `${person}@${domain}`

/** People write to each other while a random hand disturbs them. In the end, everybody must hold every text. */
export async function soak({ seed, texts, faults: names, say }: SoakOptions): Promise<SoakResult> {
  const world = await createWorld()
  const devices: Device[] = []
  const started = Date.now()
  const tell = (line: string) => say(`${((Date.now() - started) / 1000).toFixed(1).padStart(6)} s  ${line}`)
  try {
    const people = ['anna', 'boris'].map((name) => ({ name, password: 'secret' }))
    await world.space.addPeople(people)
    for (const person of people) {
      const device = await openDevice(person.name, await world.newProfile(), world.address)
      devices.push(device)
      await signIn(device.page(), person)
    }
    const [anna, boris] = devices as [Device, Device]
    const written: Written[] = []
    const write = async (device: Device, chat: string, text: string) => {
      await device.write(chat, text)
      written.push({ writer: device.name, text, at: Date.now() })
    }
    const pairs = [
      [anna, boris.person],
      [boris, anna.person],
    ] as const
    for (const [device, peer] of pairs) {
      await write(device, peer, `${device.name} 0`)
      await confirmDevices(device.page())
    }
    tell('everybody knows everybody')

    const all: Record<string, Deed> = deeds(world)
    const choice = Object.entries(all).filter(([name]) => !names || (names as readonly string[]).includes(name))
    const faults = await disturbed(seed, choice, devices, tell, () =>
      Promise.all(
        pairs.map(async ([device, peer], place) => {
          const random = seededRandom(seed * 100 + place)
          for (let n = 1; n < texts / pairs.length; n++) {
            await write(device, peer, `${device.name} ${n}`)
            await pause(betweenTexts(random))
          }
        }),
      ),
    )
    tell('everything is written')

    const read = async () =>
      (
        await Promise.all(pairs.map(async ([device, peer]) => compare(device.name, written, await device.read(peer))))
      ).flat()
    let findings = await read()
    for (const until = Date.now() + SETTLING_MS; findings.length > 0 && Date.now() < until; findings = await read())
      await pause(1000)
    const count = (kind: Finding['kind']) => `${kind} ${findings.filter((finding) => finding.kind === kind).length}`
    if (findings.length > 0) explain(findings, devices, seed, say)
    return {
      findings,
      summary: [
        `texts ${written.length}`,
        `faults ${faults}`,
        ...(['out of order', 'wrong claim', 'lost', 'twice', 'unreadable'] as const).map(count),
      ].join(', '),
    }
  } finally {
    await world.end()
  }
}

/** Mostly people write now and then, sometimes several lines at once. */
const betweenTexts = (random: Random) => (random.next() < 0.3 ? random.between(0, 100) : random.between(300, 1500))

/** Does its random deeds as long as the work goes on. Answers how many. */
async function disturbed(
  seed: number,
  choice: readonly (readonly [string, Deed])[],
  devices: readonly Device[],
  tell: (line: string) => void,
  work: () => Promise<unknown>,
): Promise<number> {
  const random = seededRandom(seed)
  let working = true
  let count = 0
  const disturb = async () => {
    while (working) {
      const [name, deed] = random.pick(choice)
      const device = random.pick(devices)
      await pause(random.between(300, 5000))
      tell(`${name} ${device.name}`)
      await deed(device, random)
      count++
    }
  }
  await Promise.all([work().finally(() => (working = false)), disturb()])
  return count
}

/** Shows what the programs themselves said about the texts in question, and keeps all that they said. */
function explain(findings: readonly Finding[], devices: readonly Device[], seed: number, say: (line: string) => void) {
  const folder = join('test-results', `soak-${seed}`)
  mkdirSync(folder, { recursive: true })
  for (const { name, log } of devices) writeFileSync(join(folder, `${name}.log`), log.join('\n'))
  say(`The logs of all devices are in ${folder}`)
  for (const { kind, reader, text, id } of findings.slice(0, 20)) {
    say(`${kind} at ${reader}: ${text}`)
    if (!id) continue
    for (const device of devices)
      for (const line of device.log.filter((each) => each.includes(id)).slice(0, 10)) say(`    ${device.name} ${line}`)
  }
}
