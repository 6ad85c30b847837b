import { missedLineId } from '@/calls/lifecycle/callNotes'
import type { BackupEnvelope } from '@/crypto/backup/backupFile'
import { type Platform, TestDevice } from '@/shell/testing/device'
import { GROUPS, moveIn, nameOf } from '@/shell/testing/family'
import { type Choice, type Life, lives, type Step } from '@/shell/testing/life'
import { Minds } from '@/shell/testing/minds'
import type { Program } from '@/shell/testing/program'
import { inTime, leftAt, pass } from '@/shell/testing/simulation'
import { type Text, Texts } from '@/shell/testing/texts'
import { trueNow } from '@/shell/testing/trueTime'
import { readWritten, type Written } from '@/shell/testing/writtenKeys'
import type { Person } from '@/xmpp/testing/people'

/*
 * Everything at once: six people with up to ten devices write, tidy up, call, decide on each other's devices, restore
 * backups, lend their computers, set clocks and are away for weeks. What one part of the program does harms no other.
 *
 * A step is tried by its name: STORY="anna1 writes dacha 1, clara1 signs out, quiet" npx vitest run src/shell/lives/mixed --silent=false
 * What people do with texts stands in `testing/texts.ts`, and what they decide in `testing/minds.ts`.
 */

const CAST: Record<string, Platform> = {
  anna1: 'desktop',
  anna2: 'web',
  boris1: 'phone',
  boris2: 'desktop',
  clara1: 'phone',
  dima1: 'web',
  elena1: 'desktop',
  fedor1: 'phone',
}
const NEWCOMERS: Record<string, Platform> = { anna3: 'phone', boris3: 'web', clara2: 'desktop', elena2: 'phone' }
const MOST_DEVICES = 10
const HOUR = 3_600_000
const DAY = 24 * HOUR
/** Nobody waits longer for anything, also when the archive tells of a call. */
const LONGEST_CALL_MS = 100_000
/** What is on its way was sealed before the decision. */
const DECIDES_MS = 1500

async function begin(): Promise<Life> {
  const family = await moveIn(CAST)
  const minds = new Minds(family)
  const texts = new Texts(family)
  /** Who got a key each time that a text left, by its id. */
  const keysOf = new Map<string, ReadonlySet<number>>()
  /** Texts that waited through a quiet moment: others have them in another place. */
  const late = new Set<Text>()
  const backups = new Map<TestDevice, { file: BackupEnvelope; shown: Text[] }>()
  /** When one of two devices last decided on the other, or came anew. */
  const decided = new Map<string, number>()
  const signedOut = new Map<TestDevice, Program>()
  const wrongs: string[] = []
  let quietMoments = 0

  const isSignedOut = (device: TestDevice) => device.isOpen && signedOut.get(device) === device.program
  const isUsed = (device: TestDevice) => device.isOpen && !isSignedOut(device)
  const meet = () => minds.meet(family.devices.filter(isUsed))

  // What devices are to each other

  const pairOf = (one: TestDevice, other: TestDevice) => [one.name, other.name].toSorted().join()
  const decidedAt = (one: TestDevice, other: TestDevice) => decided.get(pairOf(one, other)) ?? 0
  const noteDecision = (one: TestDevice, person: Person) => {
    for (const other of family.devicesOf(person)) decided.set(pairOf(one, other), trueNow())
  }
  const noteNews = (device: TestDevice) => family.people.forEach((person) => noteDecision(device, person))
  const confirms = (device: TestDevice, other: TestDevice) =>
    minds.trusts(device, other) && (device.person === other.person || minds.of(device).confirmed.has(minds.idOf(other)))
  /** Each counts for the other, and did since then. */
  const areClose = (one: TestDevice, other: TestDevice, since = Infinity) =>
    one === other || (confirms(one, other) && confirms(other, one) && decidedAt(one, other) < since)

  async function confirmAll(device: TestDevice): Promise<void> {
    for (const person of family.people) {
      noteDecision(device, person)
      await minds.confirm(device, person, (other) => !minds.of(device).refused.has(minds.idOf(other)))
    }
    minds.allowAll(device)
  }

  /** Every encrypted message, before it leaves. */
  function judge(device: TestDevice, written: Written): void {
    meet()
    const { id, to, kind, keys } = written
    const text = texts.all.find((one) => one.id === id)
    if (text) keysOf.set(id, new Set([...(keysOf.get(id) ?? keys.keys())].filter((key) => keys.has(key))))
    const isDecided = (rid: number) => {
      const reader = minds.ownerOf(rid)
      return !reader || decidedAt(device, reader) < trueNow() - DECIDES_MS
    }
    const old = new Map([...keys].filter(([rid]) => isDecided(rid)))
    for (const why of minds.wrongKeys(device, { ...written, keys: old }, text !== undefined))
      wrongs.push(`${device.name}'s ${text?.versions[0] ?? kind ?? id} to ${to.split('@')[0]}: ${why}`)
  }
  function watch(device: TestDevice): void {
    device.onWritten = (stanza) => {
      const written = isSignedOut(device) ? undefined : readWritten(stanza)
      if (written) judge(device, written)
    }
  }

  // What must be in the chats

  /** It was sealed for that device, whose user trusts the writer's. */
  const mustShow = (device: TestDevice, text?: Text) =>
    text !== undefined &&
    !text.isUnsure &&
    !text.unsureOn.has(device) &&
    (text.by === device || keysOf.get(text.id)?.has(minds.idOf(device)) === true) &&
    areClose(device, text.by)

  /** Its writer trusts nobody there who could read his edit, which waits or has failed, and shows only once it has left. */
  const hasNoReader = ({ id, by, changedBy }: Text) =>
    [by, ...changedBy].some((device) => {
      const { phase, error = '' } = device.does(({ useTextOutbox }) => useTextOutbox.getState().changes[id]) ?? {}
      return phase === 'trust' || phase === 'reader' || error.includes('Нет доверенных устройств')
    })
  const isAgreed = (text: Text) => !text.isContested && !hasNoReader(text)

  function textFaults(device: TestDevice, chat: string): string[] {
    const faults: string[] = []
    const shown = family.shown(device, chat).filter(({ retracted, callEvent }) => !retracted && !callEvent)
    for (const { id, body, omemoError } of shown) {
      const text = texts.find(chat, id)
      if (omemoError && text && mustShow(device, text)) faults.push(`"${body}" instead of ${text.versions[0]}`)
      if (!omemoError && !text) faults.push(`nobody wrote "${body}"`)
    }
    for (const text of texts.all.filter((one) => one.chat === chat)) {
      const first = text.versions[0]!
      const own = shown.filter(({ id, body }) => id === text.id || body.startsWith(first))
      if (own.length > 1) faults.push(`${own.length} times "${first}"`)
      if (!mustShow(device, text)) continue
      // Who trusted somebody later may have missed what that one changed.
      const isSure = [text.by, ...text.changedBy].every((other) => areClose(device, other, text.at))
      const [message] = own
      if (text.isDeleted || text.hiddenOn.has(device)) {
        if (message && (isSure || !text.isDeleted)) faults.push(`was deleted, but is there: "${first}"`)
      } else if (!message) faults.push(`lacks "${first}"`)
      else if (!message.omemoError && !text.versions.slice(isAgreed(text) && isSure ? -1 : 0).includes(message.body))
        faults.push(`says "${message.body}", not "${text.versions.at(-1)}"`)
    }
    const inOrder = shown.flatMap(({ id }) => {
      const text = texts.find(chat, id)
      return text && !late.has(text) && mustShow(device, text) ? [text.age] : []
    })
    if (inOrder.some((age, at) => age < inOrder[at - 1]!)) faults.push('old after new')
    const contact = device
      .does(({ useSession }) => useSession.getState().contacts)
      .find(({ jid }) => jid === family.jidOf(device, chat))
    const last = family.shown(device, chat).at(-1)
    const line = last ? device.does(({ messagePreviewText }) => messagePreviewText(last)) : ''
    if ((contact?.lastPreview ?? '') !== line) faults.push(`the last line is "${contact?.lastPreview}", not "${line}"`)
    return faults.map((fault) => `${device.name} in ${chat}: ${fault}`)
  }

  const hasLeft = ({ id }: Text) => keysOf.has(id)
  const isWaiting = (text: Text) => !hasLeft(text) && !text.isUnsure && !text.isDeleted && !text.hiddenOn.has(text.by)
  const chatFaults = () => [
    ...texts.all.filter(isWaiting).flatMap((text) => minds.unsent({ ...text, words: text.versions[0]! })),
    ...family.devices.flatMap((device) => family.chatsOf(device).flatMap((chat) => textFaults(device, chat))),
    ...[...new Set(family.devices.flatMap(family.chatsOf))].flatMap((chat) =>
      texts.disorderIn(chat, (device, text) => !late.has(text!) && mustShow(device, text)),
    ),
  ]

  // What people notice

  const talks = (device: TestDevice) => device.call !== undefined && !device.rings
  const hasHands = (device: TestDevice) => isUsed(device) && !family.devicesOf(device.person).some(talks)
  const call = (device: TestDevice, to: string) =>
    device.does((parts) => void parts.calls.startOutgoing(to, ['audio']).catch(() => {})) // without a line it says so
  const answer = (device: TestDevice) => device.does((parts) => void parts.calls.acceptIncoming())
  const hangUp = (device: TestDevice) => device.does((parts) => void parts.calls.hangup())

  /** A friend's call rings on each of one's devices, and only until one answers. */
  async function callSomebody(): Promise<void> {
    const caller = family.devices[quietMoments % family.devices.length]!
    const friends = family.devices.filter(({ person }) => person !== caller.person)
    const close = friends.filter((other) => areClose(caller, other))
    const taker = close[(quietMoments * 7) % Math.max(close.length, 1)]
    if (!taker) return
    const expectState = (state: string | undefined, devices: readonly TestDevice[]) => {
      for (const device of devices)
        if (device.call?.state !== state)
          wrongs.push(`${caller.name} calls ${taker.name}: ${device.name} is ${device.call?.state}, not ${state}`)
    }
    const called = family.devicesOf(taker.person).filter((device) => areClose(caller, device))
    call(caller, taker.person.jid)
    const id = caller.call?.id ?? ''
    await pass(4000)
    expectState('ringing', [caller, ...called])
    answer(taker)
    await pass(4000)
    expectState('active', [caller, taker])
    const informed = called.filter((device) => device !== taker && areClose(device, taker))
    expectState(undefined, informed)
    hangUp(quietMoments % 2 ? caller : taker)
    await pass(48_000)
    expectState(undefined, family.devices)
    for (const device of informed)
      if (device.does((it) => it.messagesWith(caller.person.jid)).some((message) => message.id === missedLineId(id)))
        wrongs.push(`${device.name} tells of a missed call, which ${taker.name} took`)
  }
  const microphones = () =>
    family.devices.flatMap((device) => {
      const open = [...device.program.media].filter(({ isMicrophoneOpen }) => isMicrophoneOpen).length
      return open || device.call ? [`${device.name} has ${open} open microphones, and is ${device.call?.state}`] : []
    })

  const openChat = (device: TestDevice, jid: string | null) => {
    device.program.comesToFront(true)
    device.does(({ useSession }) => useSession.getState().setActive(jid))
  }
  const unreadOn = (device: TestDevice) =>
    device.does(({ useSession }) => useSession.getState().contacts).filter(({ unread = 0 }) => unread > 0)
  /** Whoever has looked at all his chats on a device has nothing unread there. */
  async function readAll(): Promise<void> {
    for (const device of family.devices) {
      for (const { jid } of unreadOn(device)) {
        openChat(device, jid)
        await pass(1500)
      }
      openChat(device, null)
    }
    await pass(5000)
    for (const device of family.devices)
      for (const { jid, unread } of unreadOn(device))
        wrongs.push(`${device.name}: ${unread} unread from ${jid.split('@')[0]}, though he looked at all`)
  }

  // Whose computer it is

  function signIn(device: TestDevice, { name, password } = device.person): void {
    signedOut.delete(device)
    device.does(({ connectXmpp }) => void connectXmpp({ user: name, password, verified: false }).catch(() => {}))
  }
  async function signOut(device: TestDevice): Promise<void> {
    const { changes } = device.does(({ useTextOutbox }) => useTextOutbox.getState())
    for (const text of texts.all) {
      const mayBeLost = text.by === device && (!leftAt(text.id) || trueNow() - text.at < 5000)
      if (mayBeLost || text.id in changes) text.isUnsure = true
    }
    signedOut.set(device, device.program)
    await inTime(device.does(({ logoutXmpp }) => logoutXmpp()))
  }

  /** A guest sees nothing of what its owner wrote, and leaves nothing. */
  async function judgeGuest(device: TestDevice, guest: Person): Promise<void> {
    const who = `${nameOf(guest)} on ${device.name}`
    // Some have their keys only after a while, and others then encrypt for them.
    for (let n = 0; n < 60 && !device.does(({ omemo }) => omemo.deviceId); n++) await pass(1000)
    const { omemo, ...session } = device.does(({ omemo: keys, useSession }) => ({
      omemo: keys.deviceId,
      ...useSession.getState(),
    }))
    if (!session.jid?.startsWith(guest.jid)) wrongs.push(`${who} can't sign in: ${session.jid}`)
    if (omemo && !minds.ownerOf(omemo)) minds.addStranger(new TestDevice(who, guest, device.platform), omemo)
    for (const { id, body } of Object.values(session.messages).flat()) {
      const chat = texts.all.find((text) => text.id === id)?.chat
      if (chat && !GROUPS.includes(chat) && !chat.split('+').includes(nameOf(guest)))
        wrongs.push(`${who} reads what was said in ${chat}: "${body}"`)
    }
    if (session.contacts.some(({ jid, lastPreview }) => jid === guest.jid && lastPreview))
      wrongs.push(`${who} finds a chat with himself`)
  }

  const pickPerson = (device: TestDevice, { pick }: Choice) =>
    pick(
      family.people.filter((person) => person !== device.person),
      nameOf,
    )

  const steps: Record<string, Step> = {
    ...texts.steps,
    opens: {
      often: 4,
      does: (device, { pick }) => openChat(device, family.jidOf(device, pick(family.chatsOf(device)))),
    },
    'goes into the background': { often: 2, does: (device) => device.program.comesToFront(false) },

    calls: {
      often: 12,
      may: (device) => hasHands(device) && !device.rings,
      does: (device, choice) => call(device, pickPerson(device, choice).jid),
    },
    'answers the call': { often: 30, may: (device) => device.rings && hasHands(device), does: answer },
    declines: {
      often: 8,
      may: (device) => device.rings,
      does: (device) => device.does((parts) => parts.calls.rejectIncoming()),
    },
    'hangs up': { often: 6, may: talks, does: hangUp },

    confirms: {
      often: 8,
      does: (device, { pick }) => {
        const person = pick(family.people, nameOf)
        noteDecision(device, person)
        return minds.confirm(device, person)
      },
    },
    refuses: {
      often: 4,
      may: ({ disk }) => !disk.local.isFull,
      does: (device, choice) => {
        const person = pickPerson(device, choice)
        const other = choice.pick(family.devicesOf(person).filter((one) => minds.idOf(one) > 0))
        noteDecision(device, person)
        minds.refuse(device, other)
      },
    },
    allows: {
      often: 3,
      does: (device, choice) => {
        const [chat, person] = [choice.pick(GROUPS), pickPerson(device, choice)]
        noteDecision(device, person)
        minds.allow(device, chat, person)
      },
    },
    'shuts out': {
      often: 1.5,
      does: (device, choice) => {
        const [chat, person] = [choice.pick(GROUPS), pickPerson(device, choice)]
        noteDecision(device, person)
        minds.shutOut(device, chat, person)
      },
    },

    'makes a backup': {
      often: 3,
      may: ({ isReady }) => isReady,
      does: async (device) => {
        const shown = texts.shownOn(device)
        backups.set(device, { file: await device.makesBackup(), shown })
      },
    },
    'restores its backup': {
      often: 3,
      // On a slow line others would go on for a while with keys that it no longer has.
      may: (device) =>
        device.isReady && backups.has(device) && family.devices.every((one) => !one.isOpen || !one.program.lagMs),
      does: async (device) => {
        const { file, shown } = backups.get(device)!
        noteNews(device)
        for (const text of texts.all) if (!hasLeft(text) || trueNow() - text.at < 30_000) text.unsureOn.add(device)
        await device.restores(file)
        texts.takeBack(device, shown)
      },
    },
    'is new': {
      often: 2.5,
      who: 'all',
      does: async (_, { pick }) => {
        const isHere = (name: string) => family.devices.some((device) => device.name === name)
        const names = family.devices.length < MOST_DEVICES ? Object.keys(NEWCOMERS) : []
        const name = pick(names.filter((one) => !isHere(one)))
        const device = family.add(name, NEWCOMERS[name]!)
        watch(device)
        for (const text of texts.all) text.unsureOn.add(device)
        await device.open()
        await pass(20_000)
        meet()
        noteNews(device)
        if (pick(['careful', 'later']) === 'later') return
        await confirmAll(device)
        for (const other of family.devices.filter(isUsed)) await minds.confirm(other, device.person)
      },
    },

    'signs out': { often: 3, does: signOut },
    'signs in again': {
      often: 8,
      may: (device) => isSignedOut(device) && device.hasLine && device.program.lagMs === 0, // at once
      does: (device) => signIn(device),
    },
    'lends its computer to': {
      often: 4,
      may: ({ isReady, call: session, program }) => isReady && !session && program.lagMs === 0, // a minute, to sign in
      does: async (device, choice) => {
        const guest = pickPerson(device, choice)
        await signOut(device)
        device.backup = undefined
        signIn(device, guest)
        signedOut.set(device, device.program)
        await pass(30_000)
        await judgeGuest(device, guest)
        await inTime(device.does(({ logoutXmpp }) => logoutXmpp()))
        await pass(choice.pick([0, 1000, 60_000]))
        signIn(device)
      },
    },

    'sets the clock': {
      often: 3,
      does: (device, { pick }) => {
        device.clockMs = device.program.clockMs = pick([0, 0, -20, -3, -1, -0.1, 0.1, 1, 3, 20]) * HOUR
      },
    },
    'weeks go by': { often: 1, who: 'all', does: (_, { pick }) => family.sleep(pick([10, 20, 45]) * DAY) },
  }

  family.devices.forEach(watch)
  await pass(10_000)
  meet()
  await family.meetInGroups()
  for (const device of family.devices) await confirmAll(device)
  await pass(60_000)

  const comesTogether = family.comesTogether.bind(family)
  family.comesTogether = async () => {
    for (const device of family.devices) if (isSignedOut(device)) signIn(device)
    await comesTogether()
    for (const device of family.devices) if (device.call?.state === 'active') hangUp(device)
    await pass(LONGEST_CALL_MS)
  }

  return {
    family,
    steps: {
      ...family.troubles,
      ...Object.fromEntries(
        Object.entries(steps).map(([name, step]) => [
          name,
          {
            ...step,
            may: (device: TestDevice) =>
              (step.may ?? isUsed)(device) && (name === 'signs in again' || !isSignedOut(device)),
          },
        ]),
      ),
    },
    look: () => {
      meet()
      texts.askAgain()
    },
    gather: async () => {
      wrongs.push(...microphones())
      await family.scrollUp()
      for (let waited = 0; waited < 24 && chatFaults().length > 0; waited++) {
        await pass(15_000)
        texts.askAgain()
      }
      if (chatFaults().length > 0) return
      await callSomebody()
      await readAll()
      texts.closePage()
      for (const text of texts.all) if (!hasLeft(text)) late.add(text)
      quietMoments++
    },
    faults: () => [...wrongs, ...chatFaults()],
  }
}

lives('people live with everything at once', begin)
