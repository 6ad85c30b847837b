import { missedLineId } from '@/calls/lifecycle/callNotes'
import type { TestDevice } from '@/shell/testing/device'
import { moveIn } from '@/shell/testing/family'
import type { Program } from '@/shell/testing/program'
import { type Choice, type Life, lives, type Step } from '@/shell/testing/life'
import { leftAt, pass, settle } from '@/shell/testing/simulation'

/*
 * Whatever happens to lines and devices: nobody rings on, both sides agree whether they talk, no microphone stays open,
 * and whoever is free can be called. A missed call is told once, and not where it was taken.
 *
 * A step is tried by its name: STORY="anna1 calls anna+boris 400, boris1 answers 0, quiet" npx vitest run src/shell/lives/calls --silent=false
 * What devices can do stands in `loadParts` of `testing/device.ts`.
 */

interface Call {
  id: string
  by: TestDevice
  /** The chat of the two. */
  chat: string
  at: number
  /** Somebody answered or declined. */
  dealt?: { by: TestDevice; answered: boolean; run: Program }
  hasTalked?: true
  hungUp?: true
  /** The other one called, too. */
  isCrossed?: boolean
}

/** Nobody waits longer for anything, also when the archive tells of a call. */
const LONGEST_MS = 100_000
/** Whoever calls waits so long at most. */
const WAITS_MS = 45_000

const secondOf = (ms: number) => Math.floor(ms / 1000)

/** Somebody else presses before anybody has heard of it. */
const AT_ONCE = 'at-once'
const PAUSES = [AT_ONCE, AT_ONCE, 0, 30, 400, 1500, 3000, 6000, 12_000, 30_000] as const

async function begin(): Promise<Life> {
  const family = await moveIn({ anna1: 'phone', anna2: 'web', boris1: 'phone', boris2: 'desktop', clara1: 'phone' })
  await family.confirmAll()

  /** The lines that missed calls may leave, one for each. */
  const lines = new Set<string>()
  // What happened since the last quiet moment.
  let calls: Call[] = []
  const troubled = new Set<TestDevice>()
  const isTroubled = (device: TestDevice) => troubled.has(device)
  const removed = new Map<string, number>()
  let isQuiet = false
  let quietMoments = 0
  /** What a screen told somebody, and wasn't true. */
  const lies: string[] = []

  /** It may be over already. */
  const shownOn = (device: TestDevice) => (device.isOpen ? device.does((parts) => parts.calls.current) : null)
  const talks = (device: TestDevice) => device.call !== undefined && !device.rings
  /** Nobody speaks into two devices. */
  const hasHands = (device: TestDevice) => device.isAwake && !family.devicesOf(device.person).some(talks)
  const mayCall = (device: TestDevice) => hasHands(device) && !device.rings
  const callOn = (device: TestDevice) => calls.find(({ id }) => id === shownOn(device)?.id)

  function call(device: TestDevice, chat: string): void {
    const to = family.jidOf(device, chat)
    device.does((parts) => void parts.calls.startOutgoing(to, ['audio']).catch(() => {})) // without a line it says so
    const session = device.call
    if (!session) return
    const back = calls.find((one) => one.chat === chat && one.by.person !== device.person && one.by.call?.id === one.id)
    calls.push({ id: session.id, by: device, chat, at: Date.now(), isCrossed: back !== undefined })
    if (back) back.isCrossed = true
    lines.add(missedLineId(session.id))
  }
  function deal(device: TestDevice, answered: boolean): void {
    const taken = callOn(device)
    if (taken) taken.dealt ??= { by: device, answered, run: device.program }
    device.does((parts) => (answered ? void parts.calls.acceptIncoming() : parts.calls.rejectIncoming()))
  }
  function hangUp(device: TestDevice): void {
    const over = callOn(device)
    if (over) over.hungUp = true
    device.does((parts) => void parts.calls.hangup())
  }

  /** Whoever waits for somebody must read the truth. */
  function read(device: TestDevice): void {
    const { state, error = '' } = shownOn(device)!
    const read = callOn(device)
    if (!read) return
    if (state === 'active') read.hasTalked = true
    const { by, dealt, chat, hasTalked, hungUp } = read
    if (family.devices.some((other) => troubled.has(other) && family.isIn(other, chat))) return
    const says = `${device.name} reads "${state} ${error}"`
    const hasPart = device === by || device === dealt?.by
    if (hasPart && hasTalked && !hungUp && !device.call) lies.push(`${says}, and nobody hung up`)
    if (error === 'Не ответили' && dealt) lies.push(`${says}, and somebody did`)
    const isPeerBusy = calls.some((other) => other !== read && sharesPeople(other.chat, chat))
    if (error.includes('в другом звонке') && !isPeerBusy) lies.push(`${says}, and nobody else calls`)
  }
  const sharesPeople = (one: string, other: string) => one.split('+').some((name) => other.split('+').includes(name))
  for (const device of family.devices) {
    device.onStarted = () => device.does((parts) => parts.calls.on(({ type }) => type === 'state' && read(device)))
    device.onStarted()
  }

  /** Whether the called side may read of it or not. */
  function isOpen(one: Call): boolean {
    const { by, dealt, hasTalked, isCrossed, chat, at } = one
    // Answered as the line broke, or as the caller hung up; declined without a line.
    if (dealt) return !hasTalked && (dealt.answered || troubled.has(dealt.by))
    // Two who call each other are connected, and what one of them takes back may show on the other's second device.
    const mayCross = ({ by: other, chat: there, at: then }: Call) =>
      there === chat && other.person !== by.person && [other, by].some(isTroubled) && Math.abs(then - at) < WAITS_MS
    return !hasTalked && (isCrossed === true || calls.some(mayCross))
  }

  function missedFaults(device: TestDevice, chat: string): string[] {
    const missedLines = family.shown(device, chat).filter(({ callEvent }) => callEvent === 'missed')
    const shown = new Set(missedLines.map(({ id }) => id))
    const theirs = calls.filter((one) => one.chat === chat && one.by.person !== device.person && leftAt(one.id) > 0)
    const missed = theirs.filter((one) => !one.dealt && !one.hasTalked && !isOpen(one))
    // The line about an older call may have gone with its chat. The archive tells whole seconds.
    const asked = missed.filter(({ at }) => secondOf(at) > secondOf(removed.get(device.name + chat) ?? 0))
    const told = theirs.filter(({ id }) => shown.has(missedLineId(id)))
    const wrong = told.filter((one) => !missed.includes(one) && !isOpen(one))
    // Whoever was away reads of several calls in one line.
    const least = troubled.has(device) ? Math.min(1, asked.length) : asked.length
    return [
      ...wrong.map(({ id }) => `${device.name} tells of a missed call, which was taken: ${id}`),
      ...[...shown]
        .filter((id) => !lines.has(id))
        .map((id) => `${device.name} tells of a call that nobody made: ${id}`),
      ...(told.length < least
        ? [`${device.name} tells of ${told.length} missed calls in ${chat}, not of ${least}`]
        : []),
    ]
  }

  function faultsNow(): string[] {
    const talking = family.devices.filter((device) => device.call?.state === 'active')
    return family.devices.flatMap((device) => {
      const session = device.call
      const isTalking = talking.includes(device)
      const ends = talking.filter((other) => other.call!.id === session?.id)
      const microphones = [...device.program.media].filter(({ isMicrophoneOpen }) => isMicrophoneOpen).length
      return [
        ...(session && !isTalking ? [`${device.name} is still ${session.state}`] : []),
        ...(isTalking && ends.length !== 2 ? [`${ends.join(' and ')} in one talk`] : []),
        ...(microphones !== Number(isTalking) ? [`${device.name} has ${microphones} open microphones`] : []),
        ...family.directChatsOf(device).flatMap((chat) => missedFaults(device, chat)),
      ]
    })
  }

  /**
   * Everybody has been online for some seconds: whoever was declined has heard it, also if his line was gone. Unless
   * another device of that person answered in the same moment.
   */
  function declinesUnheard(): string[] {
    const waits = ({ id, by }: Call) => by.call?.id === id && by.call?.state !== 'active'
    const isUnheard = (one: Call) =>
      waits(one) && one.dealt?.answered === false && one.dealt.run === one.dealt.by.program
    return calls.filter(isUnheard).map(({ by, dealt }) => `${by.name} waits on, though ${dealt!.by.name} declined`)
  }

  /** Whoever is free can be called at once, by whoever is free. */
  async function callSomebody(): Promise<void> {
    const free = family.devices.filter(({ person }) => !family.devicesOf(person).some((own) => own.call))
    const caller = free[quietMoments++ % free.length]
    const others = free.filter(({ person }) => person !== caller?.person)
    const taker = others[quietMoments % others.length]
    if (!caller || !taker) return
    const called = family.devicesOf(taker.person)
    const expectState = (state: string | undefined, devices: readonly TestDevice[]) => {
      for (const device of devices)
        if (device.call?.state !== state) lies.push(`${caller.name} calls ${taker.name}: ${device.name} isn't ${state}`)
    }
    call(
      caller,
      family.directChatsOf(caller).find((chat) => family.isIn(taker, chat))!,
    )
    await pass(3000)
    expectState('ringing', [caller, ...called])
    deal(taker, true)
    await pass(3000)
    expectState('active', [caller, taker])
    hangUp(quietMoments % 2 ? caller : taker)
    await pass(3000)
    expectState(undefined, [caller, ...called])
  }

  const presses: Record<string, Step> = {
    calls: { often: 100, may: mayCall, does: (device, { pick }) => call(device, pick(family.directChatsOf(device))) },
    'calls its caller': {
      often: 30,
      may: (device) => mayCall(device) && callerOf(device) !== undefined,
      does: (device) => call(device, callerOf(device)!.chat),
    },
    answers: { often: 100, may: (device) => device.rings && hasHands(device), does: (device) => deal(device, true) },
    declines: { often: 30, may: (device) => device.rings && device.isAwake, does: (device) => deal(device, false) },
    'hangs up': { often: 100, may: (device) => device.isAwake && device.call?.state === 'active', does: hangUp },
    'gives up': { often: 10, may: (device) => device.isAwake && talks(device), does: hangUp },
    'removes the chat': {
      often: 2,
      does: (device, { pick }) => {
        const chat = pick(family.directChatsOf(device))
        removed.set(device.name + chat, Date.now())
        return family.remove(device, chat)
      },
    },
  }
  /** His invitation may not be here yet. */
  const callerOf = (device: TestDevice) =>
    calls.find(
      ({ by, chat }) => by.person !== device.person && family.isIn(device, chat) && by.call?.state === 'proposing',
    )

  const troubles: Record<string, Step> = {
    ...family.troubles,
    'loses the server': { often: 4, may: ({ hasLine }) => hasLine, does: (device) => device.loses('server') },
    ...family.naps,
    'falls asleep': { ...family.naps['falls asleep']!, may: (device) => device.isAwake && !talks(device) },
    'hears a signal twice': {
      often: 3,
      does: (device, { pick }) => (device.program.repeatsAfter = pick([1, 300, 4000])),
    },
  }

  /** The first step after a quiet moment begins a new page. After each some time goes by. */
  const onNewPage = (step: Step, isTrouble: boolean): Step => ({
    ...step,
    often: isTrouble ? step.often / 3 : step.often,
    does: async (device: TestDevice, choice: Choice) => {
      if (isQuiet) {
        calls = calls.filter(({ id, by }) => by.call?.id === id)
        troubled.clear()
        removed.clear()
      }
      isQuiet = false
      if (isTrouble) for (const one of step.who ? family.devices : [device]) troubled.add(one)
      await step.does(device, choice)
      const pause = choice.pick(PAUSES)
      if (pause === AT_ONCE && !isTrouble) return
      await settle()
      await pass(pause === AT_ONCE ? 0 : pause)
      await settle()
    },
  })

  return {
    family,
    pauseMs: 0,
    steps: Object.fromEntries(
      [presses, troubles].flatMap((steps) =>
        Object.entries(steps).map(([name, step]) => [name, onNewPage(step, steps === troubles)]),
      ),
    ),
    gather: async () => {
      for (const { program } of family.devices) program.repeatsAfter = 0
      lies.push(...declinesUnheard())
      await pass(LONGEST_MS)
      await callSomebody()
      isQuiet = true
    },
    faults: () => [...lies, ...faultsNow()],
  }
}

lives('people agree about who talks and who was missed', begin)
