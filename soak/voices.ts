/*
 * Puts five people into one voice room, disturbs them in rounds of overlapping faults, and
 * measures after each round how long it takes until all hear each other again. `run` starts the
 * deeds from a fixed cycle of kinds, while the seeded generator picks victims and pauses.
 * `untilMended` then looks repeatedly, bringing back whoever fell out and listing who is still
 * unheard. Deeds that need a talker's page go through that talker's own queue, and relay outages
 * through a common one. A round that mends too late makes the exit code 1.
 */
import { appendFileSync, mkdirSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { type Random, seededRandom } from '@/core/testing/seededRandom'
import { gatherInCabin, openCabin } from '../e2e/support/cabin'
import { useHeadset, useRelaysOnly } from '../e2e/support/callConditions'
import { giveEars } from '../e2e/support/hearing'
import { keysReady } from '../e2e/support/signIn'
import { startVoiceCast, type VoiceCast } from '../e2e/support/voiceCast'
import { heardBy, links, type Member } from '../e2e/support/voiceRoom'
import { oneAtATime } from './waiting'

const NAMES = ['anna', 'boris', 'vera', 'gleb', 'dasha']
/** The others reach these two only through the relay. */
const BEHIND_RELAY = [1, 3]

/** After so many faults everybody is listened to. */
const FAULTS_IN_A_ROUND = 6
/**
 * Only judges a round at the end; the waiting itself goes on up to the longer limit below.
 */
const MENDED_WITHIN_MS = 30_000
/** Whoever isn't heard by then never will be. */
const PATIENCE_MS = 150_000

interface Talker extends Member {
  /** A page can't leave while it loads. */
  inTurn: ReturnType<typeof oneAtATime>
}

interface Talk {
  cast: VoiceCast
  room: string
  talkers: readonly Talker[]
}

/**
 * Does one fault and answers the line that the log shows for it.
 */
type Deed = (talk: Talk, random: Random) => Promise<string>

const leaveVoice = ({ page }: Member) => page.evaluate(() => window.cabinSession.leaveVoice())
const enterVoice = ({ page }: Member) => page.evaluate(() => window.cabinSession.joinVoice())
/**
 * One queue for the whole run: if two outages overlapped, the first to end would start the relay
 * in the middle of the other.
 */
const withRelay = oneAtATime()

/**
 * Done at the server, not in the page, so `cut` needs no turn and may strike while the talker
 * reloads.
 */
const cutLine = ({ space }: VoiceCast, { person }: Member) => space.control('cut', person.jid)
async function loseHeadset({ page }: Member, random: Random): Promise<void> {
  await page.evaluate((ms) => window.unplugHeadset(ms), random.between(0, 5000))
}

const deeds: Record<string, Deed> = {
  async cut({ cast, talkers }, random) {
    const talker = random.pick(talkers)
    await cutLine(cast, talker)
    return `cut the line of ${talker.nick}`
  },
  async headset({ talkers }, random) {
    const talker = random.pick(talkers)
    await talker.inTurn(() => loseHeadset(talker, random))
    return `${talker.nick} lost the headset`
  },
  /** The headset and the connection hang on one plug. */
  async dock({ cast, talkers }, random) {
    const talker = random.pick(talkers)
    await talker.inTurn(async () => {
      // Either loss may come first, with up to 1.5 s between them.
      const losses = random.shuffled([() => cutLine(cast, talker), () => loseHeadset(talker, random)])
      for (const lose of losses) {
        await lose()
        await pause(random.between(0, 1500))
      }
    })
    return `${talker.nick} lost the headset and the line`
  },
  relay: ({ cast }, random) =>
    withRelay(async () => {
      const ms = random.between(5000, 15_000)
      await cast.space.relay!.stop()
      await pause(ms)
      await cast.space.relay!.start()
      return `no relay for ${Math.round(ms / 1000)} s`
    }),
  async reload({ room, talkers }, random) {
    const talker = random.pick(talkers)
    await talker.inTurn(async () => {
      // The wait for the keys begins before the reload, so that it can't start too late. A new
      // page has lost its ears and its cabin, hence the two steps after it.
      await Promise.all([keysReady(talker.page), talker.page.reload()])
      await giveEars(talker.page)
      await openCabin(talker, room)
    })
    return `reload ${talker.nick}`
  },
  async leave({ talkers }, random) {
    const talker = random.pick(talkers)
    await talker.inTurn(async () => {
      await leaveVoice(talker)
      await pause(random.between(0, 4000))
      await enterVoice(talker)
    })
    return `${talker.nick} left and came back`
  },
  async together({ talkers }, random) {
    const two = new Set(random.shuffled(talkers).slice(0, 2))
    // Filtering keeps the order of the talkers, so a draw of boris and anna still gives anna
    // first. If two such deeds took the same queues in opposite order, each could hold one and
    // wait forever for the other.
    const [one, other] = talkers.filter((talker) => two.has(talker)) as [Talker, Talker] // always in one order
    await one.inTurn(() =>
      other.inTurn(async () => {
        // Both have to be out before either enters, so that their arrivals coincide.
        await Promise.all([one, other].map(leaveVoice))
        await Promise.all([one, other].map(enterVoice))
      }),
    )
    return `${one.nick} and ${other.nick} came at once`
  },
}

/** Whoever is out of the voice presses the button, as a person would; answers who had to. */
async function bringBack({ room, talkers }: Talk): Promise<string[]> {
  const absent = await Promise.all(
    talkers.map(async (talker) => {
      const { voice, open, notice } = await talker.page.evaluate(() => {
        const cabin = window.cabinSession.snapshot()
        return { voice: cabin.voice, open: cabin.room, notice: cabin.error ?? cabin.notice }
      })
      // Being out is told only when the page gives a notice for it; the button is pressed either
      // way.
      if (voice !== 'off') return []
      // With the cabin still open only the voice has to be joined; otherwise the cabin is opened
      // anew.
      await (open ? enterVoice(talker) : openCabin(talker, room)).catch(() => {}) // the next look presses again
      return notice ? [`${talker.nick} was out of the voice: ${notice}`] : []
    }),
  )
  return absent.flat()
}

/** Who doesn't hear whom, and who has sessions with nobody. */
async function trouble({ talkers }: Talk): Promise<string[]> {
  const found = await Promise.all(
    talkers.map(async (talker) => {
      const others = talkers.filter((other) => other !== talker).map(({ nick }) => nick)
      const [heard, held] = await Promise.all([heardBy(talker), links(talker)])
      const unheard = others.filter((nick) => !heard.includes(nick))
      // Splitting an empty answer would give one entry, so it is counted as 0 here.
      const sessions = held ? held.split(', ').length : 0
      return [
        ...unheard.map((nick) => `${talker.nick} doesn’t hear ${nick}`),
        ...(sessions > others.length ? [`${talker.nick} holds ${sessions} sessions`] : []),
      ]
    }),
  )
  return found.flat()
}

/** Answers how long it took until everybody heard everybody; endless when that never came. */
async function untilMended(talk: Talk, say: (line: string) => void): Promise<number> {
  const began = Date.now()
  let told = ''
  for (;;) {
    for (const line of await bringBack(talk)) say(line)
    const found = await trouble(talk)
    // Taken after the look, so the time includes what bringing back and listening took.
    const took = Date.now() - began
    const seconds = `${Math.round(took / 1000)} s`
    if (found.length === 0) {
      say(`all hear each other after ${seconds}`)
      return took
    }
    const line = found.join(', ')
    // The same trouble is told once, not at each look.
    if (line !== told) say(`${seconds}: ${line}`)
    told = line
    if (took < PATIENCE_MS) continue
    // Patience is over: each page's own account of its voice state goes to the log before giving
    // up.
    for (const { page } of talk.talkers) say(await page.evaluate(() => window.voice.debugDump()))
    return Infinity
  }
}

/** People talk in a cabin while a random hand disturbs them, and after each round all must hear each other again. */
export async function run({ seed, faults }: { seed: number; faults: number }): Promise<void> {
  const logs = join('.data', `voices-${seed}`)
  rmSync(logs, { recursive: true, force: true })
  mkdirSync(logs, { recursive: true })
  const started = Date.now()
  const say = (line: string) => {
    const text = `${((Date.now() - started) / 1000).toFixed(1).padStart(6)} s  ${line}`
    console.log(text)
    appendFileSync(join(logs, 'run.log'), `${text}\n`)
  }
  say(`seed ${seed}`)
  const cast = await startVoiceCast(NAMES)
  try {
    const { room, members } = await gatherInCabin(cast.people, async (page, at) => {
      const log = join(logs, `${NAMES[at]}.log`)
      // Attached before the cabin is opened, so the log also has what the page says while joining.
      page.on('console', (line) => appendFileSync(log, `${new Date().toISOString()} ${line.text()}\n`))
      await useHeadset(page)
      if (BEHIND_RELAY.includes(at)) await useRelaysOnly(page)
    })
    const talk: Talk = { cast, room, talkers: members.map((member) => ({ ...member, inTurn: oneAtATime() })) }
    await Promise.all(members.map((member) => openCabin(member, room)))
    // The time to come together at first isn't among the rounds, so a slow start is never counted
    // as late.
    await untilMended(talk, say)

    // Deeds that run at once draw from this one generator, so who draws next depends on timing.
    // The seed repeats the kinds in any case, but not surely each victim.
    const random = seededRandom(seed)
    const kinds = Object.keys(deeds)
    const times: number[] = []
    for (let done = 0; done < faults; done += FAULTS_IN_A_ROUND) {
      const going: Promise<void>[] = []
      for (let at = 0; at < Math.min(FAULTS_IN_A_ROUND, faults - done); at++) {
        // Goes on through the kinds across rounds: with seven kinds and six faults a round, the
        // first round ends with `leave` and the second begins with `together`.
        const kind = kinds[(done + at) % kinds.length]!
        // A deed may fail because another one disturbs it, for example by reloading its page. That
        // is told and doesn't end the run.
        const onFailure = (error: unknown) => say(`${kind} met another fault: ${String(error).split('\n')[0]}`)
        // Not awaited here, so the next deed may start while this one is still going.
        going.push(deeds[kind]!(talk, random).then(say, onFailure))
        await pause(random.between(1000, 4000))
      }
      // Mending is timed only from when all deeds of the round are done, so an outage that still
      // lasts isn't counted.
      await Promise.all(going)
      times.push(await untilMended(talk, say))
    }
    // A round that never mended took `Infinity` and is late as well.
    const late = times.filter((ms) => ms > MENDED_WITHIN_MS).length
    say(`faults ${faults}, rounds ${times.length}, too late ${late}; the logs are in ${logs}`)
    process.exitCode = late > 0 ? 1 : 0
  } finally {
    await cast.stop()
  }
}
