import { expect, test } from 'vitest'
import { type Random, seededRandom } from '@/core/testing/seededRandom'
import type { TestDevice } from '@/shell/testing/device'
import * as wholePrograms from '@/shell/testing/simulation'

/*
 * A random life with a model beside it. A model tells what people do, and what must be true in each quiet moment. Here is
 * what all of them share: habits, drawing, repeating, shortening and telling a story.
 *
 * A story is a list of lines such as "anna1 writes dacha 12": who, what, and whatever the step picked, in that order; what
 * isn't said is picked anew. The same lines live it again: STORY="anna1 writes dacha 12, boris1 is killed" npx vitest run …
 */

/** What the step picks becomes part of its line, and is picked again when the story is told once more. */
export interface Choice {
  /** One of them, which the line calls as `told` says. Where there is none, the step ends, and never was: pick before you do anything. */
  pick: <T>(list: readonly T[], told?: (item: T) => string | number) => T
  /** A number that nothing else has. */
  number: () => number
}

interface Device {
  readonly name: string
  readonly isOpen: boolean
}

export interface Step<Of extends Device = TestDevice> {
  /** How often, beside the other steps, in an average life. */
  often: number
  /** Which devices; without it those on which the program runs. */
  may?(device: Of): boolean
  /** For what happens to everybody at once. */
  who?: 'all'
  does(device: Of, choice: Choice): unknown
}

export interface Life<Of extends Device = TestDevice> {
  family: { readonly devices: readonly Of[]; comesTogether(): Promise<void> }
  steps: Record<string, Step<Of>>
  /** So long after each step the next one comes; a second without it. After 0 not even what was said has arrived. */
  pauseMs?: number
  /** After each pause: what people see then. */
  look?: () => void
  /** Once everybody is there: what people do before they compare. */
  gather?: () => Promise<void>
  /** What is wrong in a quiet moment. */
  faults: () => string[]
}

/** How time goes by, and what tells that all is done. `simulate` answers how to end it. */
export type World = Pick<typeof wholePrograms, 'simulate' | 'settle' | 'pass'>

/** So long everything may take until it is as it must be: what was asked for in vain is asked for again after 5 min. */
const PATIENCE_MS = 360_000
const LOOKS_EVERY_MS = 15_000
const QUIET = 'quiet'
/** Of how many steps one is a quiet moment. */
const QUIET_EVERY = 15
/** Some do a thing all the time, some never. */
const HABITS = [0, 0.2, 0.5, 1, 1, 2, 5]

/** Thrown by a step that isn't possible then. */
class NothingToDo extends Error {}

class Teller {
  /** The lines of what happened so far, and when each began. */
  readonly story: string[] = []
  readonly times: string[] = []
  private readonly life: Life<Device>
  private readonly world: World
  private readonly random: Random
  private readonly often: Map<string, number>
  private lastNumber = 0

  constructor(life: Life<Device>, world: World, seed: number) {
    this.life = life
    this.world = world
    this.random = seededRandom(seed)
    const most = Math.max(...Object.values(life.steps).map(({ often }) => often))
    this.often = new Map(
      Object.entries(life.steps).map(([name, { often }]) => [
        name,
        often * (often === most ? 1 : this.random.pick(HABITS)),
      ]),
    )
    const sum = [...this.often.values()].reduce((a, b) => a + b, 0)
    this.often.set(QUIET, sum / QUIET_EVERY)
  }

  private isForAll = (name: string) => name === QUIET || this.life.steps[name]!.who === 'all'
  private mayDo(name: string): Device[] {
    const step = this.life.steps[name]!
    return this.life.family.devices.filter((device) => step.may?.(device) ?? device.isOpen)
  }

  /** The beginning of a new line: one of what can be done now. */
  draw(): string {
    const possible = [...this.often].filter(([name]) => this.isForAll(name) || this.mayDo(name).length > 0)
    let left = this.random.next() * possible.reduce((sum, [, often]) => sum + often, 0)
    const [name] = possible.find(([, often]) => (left -= often) < 0)!
    return this.isForAll(name) ? name : `${this.random.pick(this.mayDo(name)).name} ${name}`
  }

  /** What a line leaves open is picked now. */
  async live(line: string): Promise<void> {
    const { steps, pauseMs = 1000, look } = this.life
    const [, who, deed = ''] = /^(?:([a-z]+\d+) )?(.*)$/.exec(line)!
    const names = [...this.often.keys()].filter((each) => `${deed} `.startsWith(`${each} `))
    const name = names.toSorted((a, b) => b.length - a.length)[0] // "writes and is gone" isn't "writes"
    if (name === undefined) throw new Error(`Nobody knows how to do "${line}"`)
    const words = deed.slice(name.length).split(' ').filter(Boolean)
    const picked: string[] = []
    const choice: Choice = {
      pick: (list, told = String) => {
        const word = words.shift()
        const item = word === undefined ? this.random.pick(list) : list.find((each) => String(told(each)) === word)
        if (item === undefined) throw new NothingToDo()
        picked.push(String(told(item)))
        return item
      },
      number: () => {
        const number = Number(words.shift() ?? this.lastNumber + 1)
        this.lastNumber = Math.max(this.lastNumber, number)
        picked.push(String(number))
        return number
      },
    }
    const began = new Date().toISOString().slice(5, 19).replace('T', ' ')
    const tell = () => {
      this.story.push([who, name, ...picked].filter(Boolean).join(' '))
      this.times.push(began)
    }
    try {
      if (name === QUIET) await this.rest()
      else {
        const device = this.isForAll(name)
          ? this.life.family.devices[0]
          : this.mayDo(name).find((one) => one.name === who)
        if (!device) throw new NothingToDo()
        await steps[name]!.does(device, choice)
        if (pauseMs > 0) await this.world.settle()
        await this.world.pass(pauseMs)
        look?.()
      }
    } catch (error) {
      if (error instanceof NothingToDo) return
      tell()
      throw error
    }
    tell()
  }

  private async rest(): Promise<void> {
    const { family, look, gather, faults } = this.life
    await family.comesTogether()
    await gather?.()
    let found: string[] = []
    for (let waited = 0; waited < PATIENCE_MS; waited += LOOKS_EVERY_MS) {
      look?.()
      found = [...wholePrograms.uncaught, ...faults()]
      if (found.length === 0) return
      await this.world.pass(LOOKS_EVERY_MS)
    }
    throw new Error(found.join('\n'))
  }
}

interface Lived {
  story: readonly string[]
  /** What is wrong, and how it came; empty when all is well. */
  finding: string
}

/** Lives a story again, or so many new steps. */
async function live(
  begin: () => Promise<Life<Device>>,
  world: World,
  seed: number,
  plan: readonly string[] | number,
): Promise<Lived> {
  const stop = world.simulate()
  let teller: Teller | undefined
  try {
    teller = new Teller(await begin(), world, seed)
    if (typeof plan === 'number') for (let left = plan; left > 0; left--) await teller.live(teller.draw())
    else
      for (const line of plan) {
        const lived = teller.story.length
        await teller.live(line)
        if (STORY && teller.story.length === lived) console.log(`That wasn't possible: ${line}`)
      }
    if (teller.story.at(-1) !== QUIET) await teller.live(QUIET)
    return { story: teller.story, finding: '' }
  } catch (error) {
    const { story = [], times = [] } = teller ?? {}
    const lines = story.map((line, at) => `${times[at]} ${line}`)
    return { story, finding: [...lines, '', String(error), '', `STORY="${story.join(', ')}"`].join('\n') }
  } finally {
    stop()
  }
}

/**
 * Leaves out halves, quarters and at last single steps, as long as something is wrong in the end. fast-check would need
 * three to five times as many lives for that, and each takes seconds.
 */
async function shorten(found: Lived, again: (story: readonly string[]) => Promise<Lived>): Promise<Lived> {
  const until = Date.now() + Number(SHORTEN_MINUTES) * 60_000
  let shortest = found
  for (let size = found.story.length; size > 1;) {
    size = Math.ceil(size / 2)
    for (let at = 0; at < shortest.story.length;) {
      if (Date.now() > until) return shortest
      const shorter = await again(shortest.story.toSpliced(at, size))
      if (shorter.finding && shorter.story.length < shortest.story.length) shortest = shorter
      else at += size
    }
  }
  return shortest
}

const env = import.meta.env as Record<string, string | undefined>
const { FUZZ_SEED, FUZZ_TIMES = '1', LIFE_STEPS = '6', LIFE_ENDS = Infinity, SHORTEN_MINUTES = '3', STORY } = env

/** Lives a short life with the model, always the same one; other and longer ones under `npm run soak -- --life`. */
export function lives<Of extends Device = TestDevice>(
  says: string,
  begin: () => Promise<Life<Of>>,
  seed = 1,
  world: World = wholePrograms,
): void {
  const seeds = Array.from({ length: STORY ? 1 : Number(FUZZ_TIMES) }, (_, n) => n + Number(FUZZ_SEED ?? seed))
  test.each(seeds)(`${says} (seed %i)`, { timeout: 0 }, async (own) => {
    if (Date.now() > Number(LIFE_ENDS)) return
    const lived = await live(begin, world, own, STORY?.split(/,\s*/) ?? Number(LIFE_STEPS))
    const again = (story: readonly string[]) => live(begin, world, own, story)
    const { finding } = lived.finding && (!STORY || env.SHORTEN) ? await shorten(lived, again) : lived
    // `npm run soak -- --life` collects these lines.
    console.log(`lived: ${JSON.stringify({ seed: own, steps: lived.story.length, finding })}`)
    expect(finding).toBe('')
  })
}
