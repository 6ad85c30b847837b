import type { TestDevice } from '@/shell/testing/device'
import {
  type CabinParts,
  furnishCabins,
  loadCabins,
  openMicrophones,
  type SimulatedAudio,
} from '@/shell/testing/cabins'
import { moveIn, nameOf } from '@/shell/testing/family'
import { type Choice, type Life, lives, type Step } from '@/shell/testing/life'
import { pass, settle } from '@/shell/testing/simulation'
import type { MusicEngine } from '@/music/engine'
import type { Person } from '@/xmpp/testing/people'

/*
 * Cabins: everybody sees the same ones with the same people in them. All who talk in one hear each other and the same
 * song, and nobody else does. Whoever didn't leave is still there, or reads why not.
 *
 * A step is tried by its name: STORY="anna1 founds 1 all 0, boris1 enters 1 0, quiet" npx vitest run src/shell/lives/cabins --silent=false
 */

interface Cabin {
  number: number
  name: string
  by: TestDevice
  people: Set<Person>
  /** Once its founder knows that it is there. */
  room?: string
  isRemoved?: true
  /** Its founder or remover had trouble meanwhile: it may be there or not, and others may not have been let in. */
  isUnsure?: true
  songs: Song[]
  /** Until then it has songs, unless somebody stops them. */
  playsUntil: number
  /** Somebody pressed a button of its player: only his own device knows what he wanted. */
  isSteered?: boolean
  /** Two devices of one person were there at once: they don't hear each other's music, so either may host. */
  hadTwins?: boolean
}

interface Song {
  id: string
  ms: number
}

/** What somebody wants on a device since his last press. */
interface Wish {
  cabin: Cabin
  hasVoice: boolean
}

type MusicControls = MusicEngine['controls']

const PAUSES = [0, 0, 100, 700, 2000, 8000, 30_000] as const
const LONGEST_MS = 100_000
/** A line that is back by then ends nobody's voice. */
const SHORT_MS = 12_000
/** Troubles that end nobody's voice by themselves. */
const OF_THE_LINE = new Set(['loses its line', 'loses the server', 'has its line back'])
/** Songs may be so far apart. */
const IN_STEP_MS = 60

const yes = () => Promise.resolve(true)
const sorted = (names: Iterable<string>) => [...new Set(names)].toSorted().join(', ') || 'nobody'

async function begin(): Promise<Life> {
  furnishCabins()
  const parts = new WeakMap<TestDevice, CabinParts>()
  const family = await moveIn(
    { anna1: 'desktop', anna2: 'phone', boris1: 'phone', boris2: 'web', clara1: 'desktop' },
    async (device) => parts.set(device, await loadCabins()),
  )
  await family.confirmAll()

  const cabins: Cabin[] = []
  const living = (person?: Person) =>
    cabins.filter(({ room, isRemoved, people }) => room && !isRemoved && (!person || people.has(person)))
  const wishes = new Map<TestDevice, Wish>()
  // Since the last quiet moment:
  /** Whose line, page or voice may have ended what he wanted. */
  const shaken = new Set<TestDevice>()
  /** How many troubles each device has had. */
  const troubles = new Map<TestDevice, number>()
  const isCalm = (device: TestDevice) => device.isReady && device.isAwake && device.program.lagMs === 0
  /** How many notices each had read. */
  const read = new WeakMap<object, number>()
  const hadCall = new Set<TestDevice>()
  const lineLostAt = new Map<TestDevice, number>()
  const complaints: string[] = []
  let isQuiet = false

  const of = <T>(device: TestDevice, work: (cabin: CabinParts) => T): T => device.does(() => work(parts.get(device)!))
  const snapshot = (device: TestDevice) => of(device, ({ cabinSnapshot }) => cabinSnapshot())
  const isIn = (device: TestDevice) => device.isAwake && snapshot(device).room !== null
  const isInElsewhere = (device: TestDevice) =>
    family.devicesOf(device.person).some((other) => other !== device && isIn(other))
  const cabinOn = (device: TestDevice) => cabins.find(({ room }) => room === snapshot(device).room)

  /** Somebody presses and goes on. What he reads when it fails is kept, unless he has turned to something else. */
  function press(device: TestDevice, what: string, work: (cabin: CabinParts) => Promise<unknown>): Promise<unknown> {
    const wish = wishes.get(device)
    const { program } = device
    const before = isCalm(device) ? troubles.get(device) : -1
    return of(device, work).catch((error: Error) => {
      if (device.program !== program || wishes.get(device) !== wish) return undefined
      wishes.delete(device)
      if (before === troubles.get(device) && !wish?.cabin.isRemoved && !wish?.cabin.isUnsure)
        complaints.push(`${device.name} ${what} and reads "${error.message}"`)
      return undefined
    })
  }

  /** Whoever talks on one device may be put out on another. */
  function shakeOthers(device: TestDevice): void {
    for (const own of family.devicesOf(device.person)) if (own !== device) shaken.add(own)
  }

  /** Whoever is in a cabin is asked about its people, and lets all of them hear him. */
  function allowAll(): void {
    for (const device of family.devices) {
      const { room } = device.isAwake ? snapshot(device) : { room: null }
      if (room === null) continue
      const { jid } = device.person
      device.does(({ loadRoomRecipients, saveRoomRecipients, useSession }) => {
        const allowed = loadRoomRecipients(jid, room)
        const people = useSession.getState().getMucMemberBareJids(room)
        if (people.some((one) => !allowed.includes(one))) saveRoomRecipients(jid, room, [...allowed, ...people])
      })
    }
  }

  const pickCabin = ({ pick }: Choice, among: readonly Cabin[]): Cabin => pick(among, ({ number }) => number)

  const steer = (device: TestDevice, work: (controls: MusicControls) => Promise<unknown>) =>
    of(device, ({ musicEngine }) => work(musicEngine()!.controls))

  const strangeTo = ({ person }: TestDevice) => living().filter(({ people }) => !people.has(person))
  /** One of his friends, and a cabin of his in which that one is or isn't let. */
  function pickGuest({ person: owner }: TestDevice, { pick }: Choice, isLetIn: boolean) {
    const own = living(owner).filter(({ by, isUnsure }) => by.person === owner && !isUnsure)
    const guests = own.flatMap((cabin) =>
      family.people
        .filter((person) => person !== owner && cabin.people.has(person) === isLetIn)
        .map((person) => ({ cabin, person })),
    )
    return pick(guests, ({ cabin, person }) => `${nameOf(person)}-${cabin.number}`)
  }

  /** From now on he is there, unless something else happens to him. */
  function enter(device: TestDevice, cabin: Cabin): void {
    wishes.set(device, { cabin, hasVoice: true })
    if (isCalm(device)) shaken.delete(device)
    shakeOthers(device)
    if (device.call) shaken.add(device) // a call goes on until he asks for the cabin's voice
    void press(device, `enters ${cabin.number}`, async ({ cabinList }) => {
      if (!(await cabinList.join(cabin.room!, yes))) throw new Error('the door stays closed')
    })
  }

  const steps: Record<string, Step> = {
    founds: {
      often: 6,
      may: (device) => device.isReady && !isInElsewhere(device) && living().length < 2,
      does: (device, { number, pick }) => {
        const count = number()
        const others = family.people.filter((person) => person !== device.person)
        const people = pick(['all', 'one']) === 'all' ? others : others.slice(0, 1)
        const cabin: Cabin = {
          number: count,
          name: `Каюта ${count}`,
          by: device,
          people: new Set([device.person, ...people]),
          songs: [],
          playsUntil: 0,
        }
        cabins.push(cabin)
        wishes.set(device, { cabin, hasVoice: true })
        shakeOthers(device)
        if (device.call) shaken.add(device)
        void press(device, `founds ${count}`, async ({ cabinList }) => {
          const see = people.map(({ jid }) => jid)
          const room = await cabinList.create(cabin.name, { pin: '1234', see, confirm: yes })
          if (troubles.has(device)) cabin.isUnsure = true
          if (room) cabin.room = room
        })
      },
    },
    enters: {
      often: 30,
      may: (device) => device.isAwake && !isInElsewhere(device) && living(device.person).length > 0,
      does: (device, choice) => {
        enter(device, pickCabin(choice, living(device.person)))
      },
    },
    'gather in': {
      often: 45,
      who: 'all',
      does: async (_, choice) => {
        const cabin = pickCabin(choice, living())
        const haste = choice.pick([0, 0, 50, 900])
        for (const person of cabin.people) {
          const own = family.devicesOf(person)
          const device = choice.pick(own.some(isIn) ? own.filter(isIn) : own)
          if (!device.isAwake) continue
          enter(device, cabin)
          await pass(haste)
        }
      },
    },
    'goes on here': {
      often: 4,
      may: (device) => device.isAwake && isInElsewhere(device),
      does: (device) => {
        const other = family.devicesOf(device.person).find((one) => one !== device && isIn(one))!
        const cabin = cabinOn(other)
        if (cabin && !cabin.isRemoved) enter(device, cabin)
      },
    },
    'leaves the cabin': {
      often: 6,
      may: isIn,
      does: (device) => {
        wishes.delete(device)
        void press(device, 'leaves', ({ cabinList }) => cabinList.leave(yes))
      },
    },
    'leaves the voice': {
      often: 5,
      may: (device) => isIn(device) && snapshot(device).voice !== 'off',
      does: (device) => {
        const wish = wishes.get(device)
        if (wish) wishes.set(device, { ...wish, hasVoice: false })
        void press(device, 'leaves the voice', ({ cabinSession }) => cabinSession.leaveVoice())
      },
    },
    'comes into the voice': {
      often: 8,
      may: (device) => isIn(device) && snapshot(device).voice === 'off',
      does: (device) => {
        const wish = wishes.get(device)
        if (wish) wishes.set(device, { ...wish, hasVoice: true })
        shakeOthers(device)
        void press(device, 'comes into the voice', ({ cabinSession }) => cabinSession.joinVoice())
      },
    },
    'mutes himself or speaks': {
      often: 4,
      may: (device) => isIn(device) && snapshot(device).voice === 'on',
      does: (device) => {
        const { micOn } = snapshot(device)
        if (!micOn) shakeOthers(device)
        of(device, ({ cabinSession }) => cabinSession.setMicOn(!micOn))
      },
    },
    'deafens himself or listens': {
      often: 3,
      may: (device) => isIn(device) && snapshot(device).voice === 'on',
      does: (device) => of(device, ({ cabinSession }) => cabinSession.setDeafened(!snapshot(device).deafened)),
    },
    removes: {
      often: 3,
      may: (device) => device.isAwake && device.isReady && living().some(({ by }) => by.person === device.person),
      does: (device, choice) => {
        const cabin = pickCabin(
          choice,
          living().filter(({ by }) => by.person === device.person),
        )
        void press(device, `removes ${cabin.number}`, async ({ cabinList }) => {
          cabin.isUnsure = true
          if (await cabinList.remove(cabin.room!, yes)) {
            cabin.isRemoved = true
            for (const [other, wish] of wishes) if (wish.cabin === cabin) wishes.delete(other)
          }
        })
      },
    },
    calls: {
      often: 6,
      may: (device) => device.isAwake && !device.call,
      does: (device, { pick }) => {
        wishes.delete(device)
        shakeOthers(device)
        const to = family.jidOf(device, pick(family.directChatsOf(device)))
        device.does((it) => void it.calls.startOutgoing(to, ['audio']).catch(() => {}))
      },
    },
    answers: {
      often: 30,
      may: (device) => device.isAwake && device.rings,
      does: (device) => {
        wishes.delete(device)
        shakeOthers(device)
        // From now on the caller talks, who may have entered a cabin on another device while it rang.
        const caller = family.devices.find(({ call }) => call?.id === device.call?.id && call?.direction === 'outgoing')
        if (caller) shakeOthers(caller)
        device.does((it) => void it.calls.acceptIncoming())
      },
    },
    declines: {
      often: 10,
      may: (device) => device.isAwake && device.rings,
      does: (device) => device.does((it) => it.calls.rejectIncoming()),
    },
    'hangs up': {
      often: 20,
      may: (device) => device.isAwake && device.call !== undefined && !device.rings,
      does: (device) => device.does((it) => void it.calls.hangup()),
    },
    'adds a song': {
      often: 30,
      may: isIn,
      does: (device, { number, pick }) => {
        const count = number()
        const song: Song = { id: `song${count}`, ms: pick([15, 200, 900]) * 1000 }
        const { myNick: by } = snapshot(device)
        const cabin = cabinOn(device)
        const url = `https://share.kavinta.test/${song.id}-${song.ms}`
        const track = { id: song.id, url, title: song.id, artist: '', durationMs: song.ms, by }
        void steer(device, ({ addTrack }) => addTrack(track)).then(
          () => {
            if (!cabin || snapshot(device).room !== cabin.room) return
            cabin.songs.push(song)
            cabin.playsUntil = Math.max(cabin.playsUntil, Date.now()) + song.ms
          },
          () => {}, // he reads why
        )
      },
    },
    'steers the music': {
      often: 5,
      may: (device) => isIn(device) && (snapshot(device).state?.queue.length ?? 0) > 0,
      does: (device, { pick }) => {
        const cabin = cabinOn(device)
        if (cabin) cabin.isSteered = true
        const what = pick(['pause', 'resume', 'next', 'previous', 'stop'] as const)
        void steer(device, (controls) => controls[what]()).catch(() => {}) // he reads why
      },
    },
    'hands the music over': {
      often: 4,
      may: (device) => isIn(device) && snapshot(device).handoverTargets.length > 0,
      does: (device, { pick }) => {
        const { nick, identity } = pick(snapshot(device).handoverTargets, (one) => nameOf({ name: one.nick }))
        void steer(device, ({ handOver }) => handOver(nick, identity)).catch(() => {})
      },
    },
    'lets in': {
      often: 3,
      may: isCalm,
      does: (device, choice) => {
        const { cabin, person } = pickGuest(device, choice, false)
        cabin.people.add(person)
        if (troubles.has(device)) cabin.isUnsure = true
        void of(device, async ({ grantRoomAccess, inviteToRoom }) => {
          await grantRoomAccess(cabin.room!, person.jid)
          await inviteToRoom(cabin.room!, cabin.name, person.jid, '1234', true)
        }).catch(() => (cabin.isUnsure = true))
      },
    },
    'puts out': {
      often: 2,
      may: isCalm,
      does: (device, choice) => {
        const { cabin, person } = pickGuest(device, choice, true)
        cabin.people.delete(person)
        if (troubles.has(device)) cabin.isUnsure = true
        for (const [other, wish] of wishes) if (wish.cabin === cabin && other.person === person) wishes.delete(other)
        void of(device, ({ revokeRoomAccess }) => revokeRoomAccess(cabin.room!, person.jid)).catch(
          () => (cabin.isUnsure = true),
        )
      },
    },
    'tries a closed door': {
      often: 2,
      may: (device) => device.isAwake && strangeTo(device).length > 0,
      does: (device, choice) => {
        const { room } = pickCabin(choice, strangeTo(device))
        wishes.delete(device)
        void of(device, ({ cabinSession }) => cabinSession.open(room!, undefined, '1234')).catch(() => {})
      },
    },
    'loses the microphone': {
      often: 2,
      may: (device) => openMicrophones(device.program).length > 0,
      does: (device) => device.program.run(() => openMicrophones(device.program)[0]!.end()),
    },
    'asks for the music': {
      often: 4,
      may: (device) => isIn(device) && snapshot(device).voice === 'on' && snapshot(device).djPresent,
      does: (device) => void steer(device, ({ requestHandover }) => requestHandover()).catch(() => {}),
    },
    'answers who asks for the music': {
      often: 20,
      may: (device) => isIn(device) && snapshot(device).handoverRequests.length > 0,
      does: (device, { pick }) => {
        const [nick] = snapshot(device).handoverRequests
        const isYes = pick(['yes', 'yes', 'no']) === 'yes'
        void steer(device, ({ respondToHandover }) => respondToHandover(nick!, isYes)).catch(() => {})
      },
    },
  }
  const troublesOfAll: Record<string, Step> = {
    ...family.troubles,
    ...family.naps,
    'loses the server': { often: 4, may: ({ hasLine }) => hasLine, does: (device) => device.loses('server') },
    'begins anew and comes back': {
      often: 20,
      may: isIn,
      does: async (device, { pick }) => {
        const cabin = cabinOn(device)
        if (!cabin?.people.has(device.person)) return
        await device.close(pick(['closed', 'killed']))
        await pass(pick([0, 3, 20]) * 1000)
        await device.open()
        await pass(pick([3, 10]) * 1000)
        if (!cabin.isRemoved) enter(device, cabin)
      },
    },
  }

  /** The voice that a device's loudspeaker plays for each nick. */
  function hears(device: TestDevice): string[] {
    const { members } = snapshot(device)
    return members.flatMap(({ nick, isMe }) => {
      const element = of(device, ({ cabinVoiceMixer }) =>
        cabinVoiceMixer.peekAudioElement(nick),
      ) as unknown as SimulatedAudio | null
      if (isMe || !element || element.muted || element.volume === 0) return []
      const link = [...device.program.media].find(({ remoteStream }) => remoteStream === element.srcObject)
      const voice = link?.heard
      return voice?.enabled && voice.readyState === 'live' ? [nick] : []
    })
  }

  const talkersIn = (cabin: Cabin) =>
    family.devices.filter((device) => snapshot(device).room === cabin.room && snapshot(device).voice === 'on')

  const rowsOn = (device: TestDevice) => of(device, ({ cabinRows, cabinSnapshot }) => cabinRows(cabinSnapshot()))

  function listFaults(device: TestDevice): string[] {
    const rows = rowsOn(device)
    const faults: string[] = []
    for (const own of family.devicesOf(device.person)) {
      const [here, there] = [rows, rowsOn(own)].map((some) => sorted(some.map(({ jid }) => jid)))
      if (here !== there) faults.push(`lists ${here}, but ${own.name} ${there}`)
    }
    const shown = rows.filter(({ jid }) => !cabins.some(({ room, isUnsure }) => room === jid && isUnsure))
    const meant = living(device.person).filter(({ isUnsure }) => !isUnsure)
    const [list, truth] = [shown, meant].map((some) => sorted(some.map(({ name }) => name)))
    if (list !== truth) faults.push(`lists ${list}, not ${truth}`)
    // A room tells nobody what he himself does on another device.
    const isOther = (name: string) => name !== device.person.name
    for (const cabin of living(device.person)) {
      const row = rows.find(({ jid }) => jid === cabin.room)
      const told = sorted((row?.inVoice ?? []).filter(isOther))
      const talking = sorted(
        talkersIn(cabin)
          .map(({ person }) => person.name)
          .filter(isOther),
      )
      if (row && told !== talking) faults.push(`reads that ${told} talks in ${cabin.number}, not ${talking}`)
    }
    return faults
  }

  function voiceFaults(device: TestDevice): string[] {
    const { room, voice, voiceWaits, micOn, deafened, notice, error } = snapshot(device)
    const faults: string[] = []
    const wish = wishes.get(device)
    const why = `(${voice}, ${voiceWaits ? 'waits, ' : ''}${notice ?? ''} ${error ?? ''})`
    const isGuest = cabins.some((one) => one.room === room && !one.people.has(device.person) && !one.isUnsure)
    if (isGuest) faults.push(`is in ${room}, where nobody let him in`)
    if (voice === 'joining') faults.push(`is still joining ${room}`)
    if (wish && !shaken.has(device) && !wish.cabin.isUnsure) {
      if (room !== wish.cabin.room) faults.push(`isn't in ${wish.cabin.number} ${why}`)
      else if ((voice === 'on') !== wish.hasVoice) faults.push(`has no voice in ${wish.cabin.number} ${why}`)
    } else if (wish?.hasVoice && voice === 'off' && !wish.cabin.isUnsure && !hadCall.has(device)) {
      const hasRead =
        notice !== null || error !== null || device.program.toasts.length > (read.get(device.program) ?? 0)
      if (!hasRead) faults.push(`is out of ${wish.cabin.number} without a word`)
    }
    const talks = device.call?.state === 'active'
    if (talks && voice === 'on') faults.push('talks in a call and in a cabin')
    const microphones = openMicrophones(device.program).length
    if (microphones > Number(voice === 'on')) faults.push(`has ${microphones} open microphones ${why}`)
    const calling = [...device.program.media].filter(({ isMicrophoneOpen }) => isMicrophoneOpen).length
    if (calling > Number(device.call !== undefined)) faults.push(`has ${calling} open microphones for calls`)
    const cabin = cabins.find((one) => one.room === room)
    const others = cabin && voice === 'on' && !deafened ? talkersIn(cabin) : []
    const speaking = others.filter((other) => other.person !== device.person && snapshot(other).micOn)
    const [heard, meant] = [hears(device), speaking.map(({ person }) => person.name)].map(sorted)
    if (heard !== meant) faults.push(`hears ${heard}, not ${meant} (microphone ${micOn ? 'on' : 'off'})`)
    return faults
  }

  /** Somebody without trouble is in its voice, and knows its music. */
  const isHeld = (cabin: Cabin) =>
    family.devices.some((device) => {
      if (!device.isAwake || troubles.has(device)) return false
      const { room, voice, state } = snapshot(device)
      return room === cabin.room && voice === 'on' && (state !== null || cabin.songs.length === 0)
    })

  const guestsIn = (cabin: Cabin) =>
    family.devices.filter((device) => device.isOpen && snapshot(device).room === cabin.room)

  function followMusic(cabin: Cabin): void {
    const there = guestsIn(cabin)
    if (there.length === 0) Object.assign(cabin, { hadTwins: false, isSteered: false })
    if (new Set(there.map(({ person }) => person)).size < there.length) cabin.hadTwins = true
    // Whatever got lost, a pause may have stayed: a new song then waits as well.
    if (!isHeld(cabin) || cabin.hadTwins) Object.assign(cabin, { songs: [], playsUntil: 0 })
  }

  /** What sounds on a device: the song, and when it began. */
  function sounding(device: TestDevice) {
    const { position, currentTarget } = of(device, ({ musicPlayer }) => musicPlayer)
    return position === null || !currentTarget ? null : { song: currentTarget.track.id, began: Date.now() - position }
  }

  function musicFaults(cabin: Cabin): string[] {
    const there = cabin.hadTwins ? [] : guestsIn(cabin)
    const [first, ...others] = there
    if (!first) return []
    const tell = (device: TestDevice) => {
      const { state } = snapshot(device)
      const songs = state?.queue.map(({ id }) => id).join(' ') || 'no songs'
      return state ? `${songs} by ${state.dj || 'nobody'}` : 'no music'
    }
    const song = sounding(first)
    const isDue = !cabin.isSteered && cabin.playsUntil > Date.now() + 5000
    if (isDue && !song) return [`in ${cabin.number} the music has stopped: ${tell(first)}`]
    const queue = snapshot(first).state?.queue.map(({ id }) => id) ?? []
    const lost = cabin.songs.filter(({ id }) => !queue.includes(id))
    if (lost.length > 0) return [`in ${cabin.number} ${lost.map(({ id }) => id).join(' ')} got lost: ${tell(first)}`]
    return others.flatMap((other) => {
      const theirs = sounding(other)
      const isInStep = song?.song === theirs?.song && Math.abs((song?.began ?? 0) - (theirs?.began ?? 0)) < IN_STEP_MS
      if (isInStep && tell(first) === tell(other)) return []
      const [here, there] = [song, theirs].map((each) => (each ? `${each.song} since ${each.began}` : 'nothing'))
      return [
        `in ${cabin.number} ${first.name} hears ${here} of ${tell(first)}, and ${other.name} ${there} of ${tell(other)}`,
      ]
    })
  }

  /** Whoever has his line back soon has lost nothing. */
  function followLines(): void {
    for (const [device, at] of lineLostAt) {
      if (device.isOpen && !device.hasLine) continue
      if (!device.isOpen || Date.now() - at > SHORT_MS) shaken.add(device)
      lineLostAt.delete(device)
    }
  }

  /** Since the last quiet moment everything counts anew, and what somebody has by now is what he wants. */
  function beginPage(): void {
    for (const each of [shaken, troubles, hadCall]) each.clear()
    for (const [device, { cabin }] of wishes) {
      const { room, voice } = snapshot(device)
      if (room === cabin.room) wishes.set(device, { cabin, hasVoice: voice === 'on' })
      else wishes.delete(device)
    }
    for (const { program } of family.devices) read.set(program, program.toasts.length)
    isQuiet = false
  }

  /** After each step some time goes by. */
  const thenPause = (step: Step): Step => ({
    ...step,
    does: async (device: TestDevice, choice: Choice) => {
      if (isQuiet) beginPage()
      await step.does(device, choice)
      if (!device.hasLine && device.isOpen && !lineLostAt.has(device)) lineLostAt.set(device, Date.now())
      followLines()
      for (const one of family.devices) if (one.call) hadCall.add(one)
      await settle()
      await pass(choice.pick(PAUSES))
      for (const one of wishes.keys()) if (!one.isOpen) wishes.delete(one)
      cabins.forEach(followMusic)
      allowAll()
      await settle()
    },
  })
  const asTrouble = ([name, step]: [string, Step]): [string, Step] => [
    name,
    {
      ...step,
      often: step.often / 3,
      does: (device, choice) => {
        for (const one of step.who ? family.devices : [device]) {
          troubles.set(one, (troubles.get(one) ?? 0) + 1)
          if (!OF_THE_LINE.has(name)) shaken.add(one)
        }
        return step.does(device, choice)
      },
    },
  ]

  return {
    family,
    pauseMs: 0,
    steps: Object.fromEntries(
      [...Object.entries(troublesOfAll).map(asTrouble), ...Object.entries(steps)].map(([name, step]) => [
        name,
        thenPause(step),
      ]),
    ),
    gather: async () => {
      followLines()
      await pass(20_000)
      allowAll()
      await pass(LONGEST_MS)
      isQuiet = true
    },
    faults: () => [
      ...complaints,
      ...family.devices.flatMap((device) =>
        [...listFaults(device), ...voiceFaults(device)].map((fault) => `${device.name} ${fault}`),
      ),
      ...living().flatMap(musicFaults),
    ],
  }
}

lives('all who talk in a cabin hear each other and the same song', begin)
