import { vi } from 'vitest'
import { fileService, pageFetch, SimulatedRequest } from '@/shell/testing/files'
import { SimulatedMedia } from '@/shell/testing/media'
import { furnishPages } from '@/shell/testing/pages'
import { currentProgram, ofCurrentProgram, type Program, programs } from '@/shell/testing/program'
import { trueNow } from '@/shell/testing/trueTime'
import { control } from '@/xmpp/testing/people'

/*
 * Time goes by only when the test lets it, while the server is a real one that knows nothing of it: what it says of time
 * is translated on the way. Whatever a program does runs in its own context, by which the page's globals know it.
 */

/** So long the server keeps the session of somebody whose line is gone. */
const REMEMBERED_MS = 60_000
const STEP_MS = 250
const SUCCEEDS_WITHIN_MS = 180_000
/** Enough turns for whatever reads or writes a database. */
const IDLE_TURNS = 60

const realNow = Date.now.bind(Date)
/** What the tests need of Node. */
const { process, setImmediate } = globalThis as unknown as {
  process: Record<'on' | 'off', (event: string, hear: (error: unknown) => void) => void>
  setImmediate: (work: () => void) => void
}

/** Grows as long as the programs and the server have something to say. */
let traffic = 0
/** Ciphers that are at work, which takes real time. */
let working = 0
const lines = new Set<Line>()

/** Which real time the server's clock showed at which of the test's. */
let moments: { test: number; real: number }[] = []
/** When messages left, by id. */
const sentAt = new Map<string, number>()
/** Sent on a line that may have died before the server got it. */
const inFlight = new Map<string, Line>()
/** Sessions without a line, by address. */
const away = new Map<string, { since: number; isBack: () => boolean }>()

/** When a message with that id went to the server; 0 if it never did. */
export const leftAt = (id: string): number => sentAt.get(id) ?? 0

/** The server keeps what comes for that session until its device is back, or until it forgets it. */
export function sessionIsAway(address: string, isBack: () => boolean): void {
  away.set(address, { since: trueNow(), isBack })
}

async function forgetAway(): Promise<void> {
  for (const [address, { since, isBack }] of away) {
    if (!isBack() && trueNow() - since < REMEMBERED_MS) continue
    away.delete(address)
    if (isBack()) continue
    await control('kick', address)
    await settle()
  }
}

function noteMoment(): void {
  moments.push({ test: trueNow(), real: realNow() })
}
/** A moment earlier, since the server tells whole seconds. */
function serversTime(iso: string): string {
  const asked = Date.parse(iso)
  const moment = moments.findLast(({ test }) => test <= asked) ?? moments[0]!
  return new Date(moment.real - 1000).toISOString()
}

const idOf = (text: string) => [...text.matchAll(/<message\b[^>]*?\sid=["']([^"']+)/g)].at(-1)?.[1] ?? ''
const isoSecond = (time: number) => new Date(time - (time % 1000)).toISOString()

function toServer(text: string): string {
  const id = idOf(text)
  if (id && (!sentAt.has(id) || inFlight.has(id))) sentAt.set(id, trueNow())
  return text
    .replace(/(<field var="start"><value>)([^<]+)/, (_, before: string, time: string) => before + serversTime(time))
    .replace(/(<history since=")([^"]+)/, (_, before: string, time: string) => before + serversTime(time))
}

const fromServer = (text: string) =>
  text
    .replace(/<utc>[^<]*/, `<utc>${isoSecond(trueNow())}`)
    .replace(/stamp='[^']*'/g, `stamp='${isoSecond(sentAt.get(idOf(text)) ?? trueNow())}'`)

/** Node's own: a page's way to the next task costs much more. */
const nextTurn = () => new Promise<void>((resolve) => setImmediate(resolve))

async function untilIdle(): Promise<void> {
  for (let turns = 0; turns < IDLE_TURNS; turns = working ? 0 : turns + 1) await nextTurn()
}

/** Until nobody has anything to say any more; no time goes by. */
export async function settle(): Promise<void> {
  await untilIdle()
  // One answer tells that the server has heard us, the next one that we have heard what it then said to others.
  for (let quietAnswers = 0; quietAnswers < 2; quietAnswers++) {
    const before = traffic
    await Promise.all([...lines].map((line) => line.echoes()))
    await vi.advanceTimersByTimeAsync(0)
    await untilIdle()
    if (traffic !== before) quietAnswers = -1
  }
}

export async function pass(ms: number): Promise<void> {
  for (let left = ms; left > 0; left -= STEP_MS) {
    noteMoment()
    const before = traffic
    await vi.advanceTimersByTimeAsync(Math.min(STEP_MS, left))
    await untilIdle()
    if (traffic !== before) await settle()
    if (away.size > 0) await forgetAway()
  }
}

/** Time goes by until the work is done. */
export async function inTime<T>(work: Promise<T>): Promise<T> {
  let done = false
  const end = work.finally(() => (done = true))
  end.catch(() => {})
  for (let waited = 0; !done && waited < REMEMBERED_MS; waited += STEP_MS) await pass(STEP_MS)
  return end
}

/** Whether it ends well within some minutes. Where it doesn't, people read why. */
export async function succeeds(work: Promise<unknown>): Promise<boolean> {
  let outcome: boolean | undefined
  work.then(
    () => (outcome = true),
    () => (outcome = false),
  )
  for (let waited = 0; outcome === undefined && waited < SUCCEEDS_WITHIN_MS; waited += STEP_MS) await pass(STEP_MS)
  return outcome === true
}

/** The night, or a week: no program runs. */
export async function sleepAll(ms: number): Promise<void> {
  vi.setSystemTime(Date.now() + ms)
  noteMoment()
  await forgetAway()
}

/** What the server's tests use as WebSocket, beyond a browser's. */
interface NodeSocket {
  readonly readyState: number
  send(text: string): void
  ping(): void
  terminate(): void
  emit(event: string, ...data: unknown[]): boolean
  on(event: string, listener: (...data: unknown[]) => void): void
  removeListener(event: string, listener: (...data: unknown[]) => void): void
}
const RealSocket = WebSocket as unknown as new (address: string, protocols?: string[]) => NodeSocket
const NOBODY = 'ws://127.0.0.1:1'

class Line extends RealSocket {
  readonly program: Program
  /** What is still on its way, and when the last of it arrives. */
  private readonly late: (() => void)[] = []
  private lastAt = 0

  constructor(address: string, protocols?: string[]) {
    const program = currentProgram()!
    super(program.hasServer && program.hasNetwork ? address : NOBODY, protocols)
    this.program = program
    program.lines.add(this)
    lines.add(this)
  }

  /** By then the server has dealt with all that was sent, and what it said before is here. */
  echoes(): Promise<void> {
    return new Promise((resolve) => {
      const sent = [...inFlight].filter(([, line]) => line === this)
      const done = (...answer: unknown[]) => {
        if (answer.length > 0) for (const [id] of sent) inFlight.delete(id)
        for (const event of ['pong', 'gone']) this.removeListener(event, done)
        resolve()
      }
      if (this.readyState !== WebSocket.OPEN) return resolve()
      for (const event of ['pong', 'gone']) this.on(event, done)
      this.ping()
    })
  }

  override send(text: string): void {
    traffic++
    if (!this.program.isOpen) return
    this.program.onWritten(text)
    super.send(toServer(text))
    const id = idOf(text)
    if (id) inFlight.set(id, this)
  }

  /** On a slow line later, but never before what came earlier. */
  private tellInTime(tell: () => void): void {
    const { program } = this
    const now = trueNow()
    this.lastAt = Math.max(this.lastAt, now + program.lagMs)
    if (this.lastAt <= now && this.late.length === 0) return program.does(tell)
    this.late.push(tell)
    program.after(this.lastAt - now, () => this.late.shift()!()) // timers of one moment may end in another order
  }

  override emit(event: string, ...data: unknown[]): boolean {
    if (event !== 'message' && event !== 'close') return super.emit(event, ...data)
    traffic++
    const { program } = this
    if (event === 'close') {
      lines.delete(this)
      program.lines.delete(this)
      super.emit('gone')
    }
    const text = event === 'message' ? fileService.passes(fromServer(String(data[0]))) : ''
    const tell = () => void super.emit(event, ...(text ? [text, false] : data))
    this.tellInTime(tell)
    if (program.repeatsAfter && text.includes("kind='call'")) {
      program.after(program.repeatsAfter, tell)
      program.repeatsAfter = 0
    }
    return true
  }
}

function countWork(): () => void {
  const { subtle } = crypto
  const names = [
    'encrypt',
    'decrypt',
    'sign',
    'verify',
    'digest',
    'deriveBits',
    'deriveKey',
    'importKey',
    'generateKey',
  ] as const
  for (const name of names) {
    const real = subtle[name].bind(subtle) as (...args: unknown[]) => Promise<unknown>
    const counted = (...args: unknown[]) => {
      working++
      return real(...args).finally(() => working--)
    }
    Object.assign(subtle, { [name]: counted })
  }
  return () => names.forEach((name) => Reflect.deleteProperty(subtle, name))
}

/** What no program caught. */
export const uncaught: string[] = []
const noteUncaught = (error: unknown) =>
  void uncaught.push(`nobody caught: ${(error instanceof Error && error.stack) || String(error)}`)

/** What the programs log, which `LOG=info` shows: five of them would hide what the test says. */
const silencePrograms = () =>
  (['debug', 'info', 'log', 'warn', 'error'] as const).map((name) => {
    const say = console[name].bind(console)
    return vi.spyOn(console, name).mockImplementation((...words) => {
      const program = currentProgram()
      if (!program) say(...words)
      else if (import.meta.env.LOG) say(program.name, ...words)
    })
  })

/** From here to the call of its answer there are such programs, and only `pass` and `sleepAll` let time go by. */
export function simulate(): () => void {
  moments = []
  for (const known of [sentAt, inFlight, away]) known.clear()
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval', 'Date', 'performance'] })
  uncaught.length = 0
  for (const event of ['unhandledRejection', 'uncaughtException']) process.on(event, noteUncaught)
  noteMoment()
  for (const name of ['setTimeout', 'setInterval'] as const) {
    const start = globalThis[name] as (work: () => void, ms?: number) => unknown
    vi.stubGlobal(name, (work: (...args: unknown[]) => void, ms?: number, ...args: unknown[]) => {
      const program = currentProgram()
      return start(() => (program ? program.does(() => work(...args)) : work(...args)), ms)
    })
  }
  for (const name of ['localStorage', 'sessionStorage', 'indexedDB', 'window', 'document', 'navigator'])
    vi.stubGlobal(name, ofCurrentProgram(name))
  for (const name of ['addEventListener', 'removeEventListener'] as const)
    vi.stubGlobal(name, (...listener: [never, never]) => window[name](...listener))
  vi.stubGlobal('WebSocket', Line)
  const leavePages = furnishPages()
  fileService.begin()
  vi.stubGlobal('XMLHttpRequest', SimulatedRequest)
  vi.stubGlobal('fetch', pageFetch(fetch))
  const silenced = silencePrograms()
  SimulatedMedia.currentOwner = () => currentProgram()!
  const stopCounting = countWork()
  return () => {
    for (const event of ['unhandledRejection', 'uncaughtException']) process.off(event, noteUncaught)
    for (const program of programs) program.end()
    for (const line of lines) line.terminate()
    stopCounting()
    leavePages()
    silenced.forEach((method) => method.mockRestore())
    vi.unstubAllGlobals()
    vi.useRealTimers()
    vi.resetModules()
  }
}
