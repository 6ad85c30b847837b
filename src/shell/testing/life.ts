import * as fc from 'fast-check'
import { expect, test } from 'vitest'
import { seededRandom } from '@/core/testing/seededRandom'
import type { TestDevice } from '@/shell/testing/device'
import type { Family } from '@/shell/testing/family'
import { pass, settle, simulate } from '@/shell/testing/simulation'

/*
 * A random life with a model beside it. A model tells what people do, and what must be true in each quiet moment. Here is
 * what all of them share: habits, drawing, repeating, shortening and telling a story.
 *
 * A story is a list of lines such as "anna1 writes dacha 12": who, what, and whatever the step picked. The same lines
 * live it again: STORY="anna1 writes dacha 12, boris1 is killed" npx vitest run …
 */

/** What the step picks becomes part of its line, and is picked again when the story is told once more. */
export interface Choice {
  /** One of them, by its `toString`. Where there is none, the step ends, and never was. */
  pick: <T>(list: readonly T[]) => T
  /** A number that nothing else has. */
  number: () => number
}

export interface Step {
  /** How often, beside the other steps, in an average life. */
  often: number
  /** Which devices; without it those on which the program runs. */
  may?: (device: TestDevice) => boolean
  /** For what happens to everybody at once. */
  who?: 'all'
  does: (device: TestDevice, choice: Choice) => unknown
}

export interface Life {
  family: Family
  steps: Record<string, Step>
  /** So long after each step the next one comes; a second without it. After 0 not even what was said has arrived. */
  pauseMs?: number
  /** After each pause: what people see then. */
  look?: () => void
  /** Once everybody is there: what people do before they compare. */
  gather?: () => Promise<void>
  /** What is wrong in a quiet moment. */
  faults: () => string[]
}

/** So long everything may take until it is as it must be. */
const PATIENCE_MS = 300_000
const LOOKS_EVERY_MS = 15_000
const QUIET = 'quiet'
/** Of how many steps one is a quiet moment. */
const QUIET_EVERY = 15
/** Some do a thing all the time, some never. */
const HABITS = [0, 0.2, 0.5, 1, 1, 2, 5]

class NothingToDo extends Error {}
class Wrong extends Error {}

class Teller {
  readonly told: string[] = []
  private readonly life: Life
  private readonly often: Map<string, number>
  private lastNumber = 0

  constructor(life: Life, habits: number) {
    this.life = life
    const random = seededRandom(habits)
    const most = Math.max(...Object.values(life.steps).map(({ often }) => often))
    this.often = new Map(
      Object.entries(life.steps).map(([name, { often }]) => [name, often * (often === most ? 1 : random.pick(HABITS))]),
    )
    const sum = [...this.often.values()].reduce((a, b) => a + b, 0)
    this.often.set(QUIET, sum / QUIET_EVERY)
  }

  private mayDo(name: string): TestDevice[] {
    const { may = ({ isOpen }) => isOpen } = this.life.steps[name]!
    return this.life.family.devices.filter(may)
  }

  /** A line that nobody has lived yet: by weight, of what can be done now. */
  draw(dice: number): string {
    const random = seededRandom(dice)
    const possible = [...this.often].filter(
      ([name]) => name === QUIET || this.life.steps[name]!.who || this.mayDo(name).length > 0,
    )
    let left = random.next() * possible.reduce((sum, [, often]) => sum + often, 0)
    const [name] = possible.find(([, often]) => (left -= often) < 0)!
    const isAll = name === QUIET || this.life.steps[name]!.who
    return isAll ? name : `${random.pick(this.mayDo(name)).name} ${name}`
  }

  /** Lives a line, and answers it with all that was picked. */
  async live(line: string, dice: number): Promise<string> {
    const { steps, family, pauseMs = 1000 } = this.life
    const who = family.devices.find(({ name }) => line.startsWith(`${name} `))?.name
    const deed = line.slice(who ? who.length + 1 : 0)
    const name = [QUIET, ...Object.keys(steps)].find((each) => `${deed} `.startsWith(`${each} `))
    if (name === undefined) throw new Error(`Nobody knows how to do "${line}"`)
    const words = deed.slice(name.length).split(' ').filter(Boolean)
    const random = seededRandom(dice + 1)
    const picked: string[] = []
    const tell = () => [who, name, ...picked].filter(Boolean).join(' ')
    const choice: Choice = {
      pick: (list) => {
        const word = words.shift()
        const item = word === undefined ? random.pick(list) : list.find((each) => String(each) === word)
        if (item === undefined) throw new NothingToDo(tell())
        picked.push(String(item))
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
    try {
      if (name === QUIET) await this.rest()
      else {
        const device = steps[name]!.who ? family.devices[0]! : this.mayDo(name).find((each) => each.name === who)
        if (!device) throw new NothingToDo(line)
        await steps[name]!.does(device, choice)
        if (pauseMs > 0) await settle()
        await pass(pauseMs)
        this.life.look?.()
      }
    } catch (error) {
      if (!(error instanceof NothingToDo)) this.told.push(`${began} ${tell()}`)
      throw error
    }
    this.told.push(`${began} ${tell()}`)
    return tell()
  }

  async rest(): Promise<void> {
    const { family, look, gather, faults } = this.life
    await family.comesTogether()
    await gather?.()
    let found: string[] = []
    for (let waited = 0; waited < PATIENCE_MS; waited += LOOKS_EVERY_MS) {
      look?.()
      found = faults()
      if (found.length === 0) return
      await pass(LOOKS_EVERY_MS)
    }
    throw new Wrong(found.join('\n'))
  }
}

/** One step of a story: at first only dice, then what came of it. */
class Deed implements fc.AsyncCommand<object, Teller> {
  line: string | undefined
  private readonly dice: number

  constructor(dice: number, line?: string) {
    this.dice = dice
    this.line = line
  }
  check = () => this.line !== ''
  async run(_: object, teller: Teller): Promise<void> {
    const isNew = this.line === undefined
    this.line ??= teller.draw(this.dice)
    try {
      this.line = await teller.live(this.line, this.dice)
    } catch (error) {
      if (!(error instanceof NothingToDo)) throw error
      if (isNew) this.line = '' // else it is possible in another version of the story
    }
  }
  toString = () => this.line ?? ''
}

/** Tells how a life went: `npm run soak -- --life` collects these lines. */
export const LIVED = 'lived: '

const env = import.meta.env as Record<string, string | undefined>
const { FUZZ_SEED, FUZZ_TIMES = '1', LIFE_STEPS = '60', LIFE_ENDS = Infinity, SHORTEN_MINUTES = '3', STORY } = env

/** Lives a short life with the model, always the same one; other and longer ones under `npm run soak -- --life`. */
export function lives(says: string, begin: () => Promise<Life>, seed = 1): void {
  const seeds = Array.from({ length: Number(FUZZ_TIMES) }, (_, n) => n + Number(FUZZ_SEED ?? seed))
  test.each(STORY ? [0] : seeds)(`${says} (seed %i)`, { timeout: 0 }, async (seedOfLife) => {
    if (Date.now() > Number(LIFE_ENDS)) return
    let shortenUntil = Infinity
    let steps = 0
    let finding = ''
    const live = async (deeds: Iterable<fc.AsyncCommand<object, Teller>>): Promise<void> => {
      if (Date.now() > shortenUntil) return
      const stop = simulate()
      let teller: Teller | undefined
      try {
        const real = (teller = new Teller(await begin(), seedOfLife))
        await fc.asyncModelRun(() => ({ model: {}, real }), deeds)
        await teller.live(QUIET, 0)
        steps ||= teller.told.length
      } catch (error) {
        const story = teller?.told ?? []
        steps ||= story.length
        const again = story.map((line) => line.slice(15)).join(', ')
        finding = [...story, '', error instanceof Wrong ? error.message : String(error), '', `STORY="${again}"`].join(
          '\n',
        )
        throw error
      } finally {
        stop()
        if (finding && shortenUntil === Infinity) shortenUntil = Date.now() + Number(SHORTEN_MINUTES) * 60_000
      }
    }
    if (STORY) await live(STORY.split(/,\s*/).map((line) => new Deed(1, line))).catch(() => {})
    else {
      const deeds = fc.commands([fc.noShrink(fc.nat()).map((dice) => new Deed(dice))], {
        maxCommands: Number(LIFE_STEPS),
        size: 'max',
      })
      await fc.check(fc.asyncProperty(deeds, live), { numRuns: 1, seed: seedOfLife })
    }
    console.log(LIVED + JSON.stringify({ says, seed: seedOfLife, steps, finding }))
    expect(finding).toBe('')
  })
}
