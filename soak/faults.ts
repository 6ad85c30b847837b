import { setTimeout as pause } from 'node:timers/promises'
import { domain } from '../space/server'
import type { Device } from './device'
import { type Random, seededRandom } from './random'
import type { World } from './world'

type Deed<Target> = (target: Target, random: Random) => Promise<unknown>

const cut = (world: World, { person }: Device) => world.space.control('cut', `${person}@${domain}`)

/** What life does to devices and their lines. */
const deviceFaults = (world: World) =>
  ({
    cut: (device) => cut(world, device),
    reload: (device) => device.reload(),
    kill: (device) => device.kill(),
    sleep: (device, random) => device.sleep(random.between(1000, 90_000), () => cut(world, device)),
  }) satisfies Record<string, Deed<Device>>

/** What it does to servers. */
const serverFaults = {
  async freeze(world, random) {
    world.space.freeze()
    await pause(random.between(1000, 50_000)) // a frozen server is noticed after up to 40 s
    world.space.thaw()
  },
  restart: (world) => world.restartSpace(),
} satisfies Record<string, Deed<World>>

export type Fault = keyof ReturnType<typeof deviceFaults> | keyof typeof serverFaults

interface Disturbance {
  world: World
  devices: readonly Device[]
  seed: number
  /** What may happen; everything without it. */
  faults?: readonly Fault[]
  tell: (line: string) => void
}

/** One random hand for each device and one for the server, as long as the work goes on. Answers how often they struck. */
export async function disturb(options: Disturbance, work: () => Promise<unknown>): Promise<number> {
  const { world, devices, seed, faults, tell } = options
  let working = true
  let count = 0
  const hand = async <Target>(
    place: number,
    name: string,
    target: Target,
    all: Record<string, Deed<Target>>,
    longestRest: number,
  ) => {
    const choice = Object.entries(all).filter(([fault]) => !faults || (faults as readonly string[]).includes(fault))
    const random = seededRandom(seed * 100 + place)
    while (working && choice.length > 0) {
      const [fault, deed] = random.pick(choice)
      const rest = random.between(longestRest / 10, longestRest)
      for (const until = Date.now() + rest; working && Date.now() < until;) await pause(100)
      if (!working) break
      tell(`${fault} ${name}`)
      // A server that is away can't cut a line.
      await deed(target, random).then(
        () => count++,
        (error: Error) => tell(`${fault} ${name}: ${error.message.split('\n')[0]}`),
      )
    }
  }
  await Promise.all([
    work().finally(() => (working = false)),
    hand(0, 'server', world, serverFaults, 30_000),
    ...devices.map((device, place) => hand(place + 1, device.name, device, deviceFaults(world), 10_000)),
  ])
  return count
}
