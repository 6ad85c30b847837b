import { setTimeout as pause } from 'node:timers/promises'
import type { Cast } from './cast'
import { type Random, seededRandom } from '@/core/testing/seededRandom'
import { oneAtATime, until } from './waiting'
import type { World } from './world'
import type { Writing } from './writing'

/** What life does, and how often among a hundred times. */
const SHARES = { cut: 34, reload: 26, kill: 27, restart: 5, freeze: 3, sleep: 3, 'new device': 2 }

export type Fault = keyof typeof SHARES
export const ALL_FAULTS = Object.keys(SHARES) as Fault[]

/** Each is one more page that takes every text: a long run must not end as a crowd. */
const MOST_NEW_DEVICES = 2
/** They take minutes, and come early enough for texts to be written after them. */
const SLOW: readonly Fault[] = ['sleep', 'new device']

/** That many faults in their order, or as many as it takes to have every kind among them. */
export function planFaults(kinds: readonly Fault[], count: number, random: Random): Fault[] {
  const whole = kinds.reduce((sum, kind) => sum + SHARES[kind], 0)
  const deck = kinds.flatMap((kind) => {
    const times = Math.max(1, Math.round((count * SHARES[kind]) / whole))
    return Array<Fault>(kind === 'new device' ? Math.min(times, MOST_NEW_DEVICES) : times).fill(kind)
  })
  const quick = random.shuffled(deck.filter((kind) => !SLOW.includes(kind)))
  const late = quick.splice(Math.floor(quick.length * 0.7))
  return [...random.shuffled([...quick, ...deck.filter((kind) => SLOW.includes(kind))]), ...late]
}

interface Disturbance {
  world: World
  cast: Cast
  writing: Writing
  plan: readonly Fault[]
  seed: number
  tell: (line: string) => void
}

/** Spreads the faults over the texts. One doesn't wait for the other to be over. */
export async function disturb({ world, cast, writing, plan, seed, tell }: Disturbance): Promise<void> {
  /** Profanity's connection must come back within the time in which the server resumes it. */
  const withServer = oneAtATime()
  const admitting = oneAtATime()
  const asleep = new Set<string>()

  const awake = (random: Random) => {
    const choice = cast.devices.filter(({ name }) => !asleep.has(name))
    return random.pick(choice.length > 0 ? choice : cast.devices)
  }
  const seconds = (ms: number) => `${Math.round(ms / 1000)} s`

  const deeds: Record<Fault, (random: Random) => Promise<unknown>> = {
    async cut(random) {
      if (random.next() < 0.2)
        return withServer(() => {
          tell(`cut ${cast.carol.name}`)
          return cast.carol.cut()
        })
      const device = awake(random)
      // A cut that meets no connection is no fault: it hits the next one, as soon as that is there.
      await until(`${device.name} had a line to cut`, () => withServer(() => device.cut()))
      tell(`cut ${device.name}`)
    },
    reload(random) {
      const device = awake(random)
      tell(`reload ${device.name}`)
      return device.reload()
    },
    kill(random) {
      const device = awake(random)
      tell(`kill ${device.name}`)
      return writing.dieWriting(device, random)
    },
    async sleep(random) {
      const [device, ms] = [awake(random), random.between(120_000, 150_000)]
      tell(`sleep ${device.name} for ${seconds(ms)}`)
      asleep.add(device.name)
      await device.sleep(ms)
      asleep.delete(device.name)
    },
    freeze: (random) =>
      withServer(async () => {
        const ms = random.between(5000, 50_000) // a frozen server is noticed after up to 40 s
        tell(`freeze the server for ${seconds(ms)}`)
        world.space.freeze()
        await pause(ms)
        world.space.thaw()
      }),
    restart: (random) =>
      withServer(() =>
        cast.carol.outlive(() => {
          const ms = random.between(0, 10_000)
          tell(`restart the server after ${seconds(ms)}`)
          return world.space.restart(ms)
        }),
      ),
    'new device': (random) =>
      admitting(async () => {
        const device = await withServer(() => cast.signInAnew(random.pick(['anna', 'boris'])))
        tell(`new device ${device.name}`)
        await cast.admit(device)
        tell(`${device.name} is confirmed`)
        writing.begin(device)
      }),
  }

  const going: Promise<unknown>[] = []
  for (const [place, fault] of plan.entries()) {
    if (!(await writing.reaches((place + 1) / (plan.length + 2)))) break
    const random = seededRandom(seed * 10_000 + place)
    going.push(pause(random.between(0, 1000)).then(() => deeds[fault](random).catch(writing.abandon)))
  }
  await Promise.all(going)
}
