import type { Page } from '@playwright/test'
import { gatherInCabin, openCabin } from '../e2e/support/cabin'
import { startVoiceCast } from '../e2e/support/voiceCast'
import type { Member } from '../e2e/support/voiceRoom'
import { letHum } from './humming'
import { mainThreadClock } from './probes'
import { median, ratioRow, type Row, RUNS } from './row'

const SPAN_MS = 2000
const PATIENCE_MS = 180_000

declare global {
  /** Sealed signals that this page has sent to others. */
  var sealedSignals: number
}

async function prepareVoice(page: Page): Promise<void> {
  await letHum(page)
  await page.evaluate(() => {
    globalThis.sealedSignals = 0
    const send = Reflect.get(WebSocket.prototype, 'send')
    WebSocket.prototype.send = function (data) {
      const isRequest = typeof data === 'string' && /^<iq[^>]* type=["']set/.test(data)
      if (isRequest && data.includes('urn:tremzor:call:encrypted:1')) sealedSignals++
      send.call(this, data)
    }
  })
}

/** Handing each line of the log to whoever drives the browser costs a good part of an entry. */
const muteConsole = ({ page }: Member): Promise<void> =>
  page.evaluate(() => void Object.assign(console, { debug() {}, info() {} }))

/** Settles when the user hears that many others. */
const enterVoice = ({ page }: Member, others: number): Promise<void> =>
  page.evaluate(
    async ([count, patience]) => {
      const began = performance.now()
      void window.cabinSession.joinVoice()
      while (window.cabinVoiceMixer.speakingSet().size < count) {
        if (performance.now() - began > patience) throw new Error(`Not all are heard:\n${window.voice.debugDump()}`)
        await new Promise((resolve) => setTimeout(resolve, 20))
      }
    },
    [others, PATIENCE_MS] as const,
  )

/** Whoever left must be gone from the others' lists before he comes back, and their connections closed. */
async function leaveVoice(member: Member, others: readonly Member[]): Promise<void> {
  await member.page.evaluate(() => window.cabinSession.leaveVoice())
  for (const { page } of others)
    await page.waitForFunction(
      (nick) => !window.voice.snapshot()?.peers.some((peer) => peer.nick === nick),
      member.nick,
      { polling: 100 },
    )
  await member.page.waitForTimeout(SPAN_MS)
}

const signalsOf = async (members: readonly Member[]): Promise<number> => {
  const counts = await Promise.all(members.map(({ page }) => page.evaluate(() => sealedSignals)))
  return counts.reduce((sum, count) => sum + count, 0)
}

/** He enters and talks with those who are in voice already. */
async function talk(member: Member, others: readonly Member[]) {
  const clock = await mainThreadClock(member.page)
  const figures = { entries: [] as number[], signals: [] as number[], work: [] as number[] }
  for (let run = 0; run < RUNS; run++) {
    await leaveVoice(member, others)
    const before = await signalsOf([member, ...others])
    const idle = await clock()
    await enterVoice(member, others.length)
    figures.entries.push((await clock()) - idle)
    await member.page.waitForTimeout(SPAN_MS) // late addresses have come, and the screen is at rest
    figures.signals.push(((await signalsOf([member, ...others])) - before) / others.length)
    const worked = await clock()
    await member.page.waitForTimeout(SPAN_MS)
    figures.work.push((await clock()) - worked)
  }
  return figures
}

/** Everybody is connected to everybody: what costs little for two mustn't grow with the crowd. */
export async function cabinVoice(): Promise<Row[]> {
  const cast = await startVoiceCast(['anna', 'boris', 'vera', 'gleb', 'dasha', 'egor', 'zhanna', 'ivan'])
  try {
    const { room, members } = await gatherInCabin(cast.people, prepareVoice)
    await Promise.all(members.map(muteConsole))
    const [anna, boris, ...crowd] = members as [Member, Member, ...Member[]]
    for (const member of [anna, boris]) await openCabin(member, room)
    await enterVoice(anna, 1)
    const two = await talk(anna, [boris])
    for (const member of crowd) await openCabin(member, room)
    await enterVoice(anna, 1 + crowd.length)
    const eight = await talk(anna, [boris, ...crowd])
    const signals = median(eight.signals)
    return [
      ratioRow(
        {
          what: 'enters the voice of a cabin where seven talk: main-thread time until all are heard',
          beside: 'with one (the wait itself depends on this machine, which plays all eight people)',
          unit: 'ms',
          most: 7, // none of them may cost more than the only one
        },
        eight.entries,
        two.entries,
      ),
      {
        what: 'sealed signals for each of them meanwhile, in both directions',
        beside: '',
        measured: signals.toFixed(1),
        goal: 'at most 6',
        reached: signals <= 6,
      },
      ratioRow(
        {
          what: 'talks with seven: main-thread time',
          beside: 'with one',
          unit: `ms in ${SPAN_MS / 1000} s`,
          most: 3,
        },
        eight.work,
        two.work,
      ),
    ]
  } finally {
    await cast.stop()
  }
}
