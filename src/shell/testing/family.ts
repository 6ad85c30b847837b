import type { ChatMessage } from '@/core/session/chatMessage'
import { type Platform, TestDevice, type WireMore } from '@/shell/testing/device'
import type { Step } from '@/shell/testing/life'
import { inTime, pass, settle, sleepAll } from '@/shell/testing/simulation'
import { makePeople, type Person } from '@/xmpp/testing/people'

const HOUR = 3_600_000

export const GROUPS = ['dacha', 'family']
const QUIET_MS = 5000

/**
 * Some people with their devices, who are each other's contacts. Their chats are called as they would: the groups "dacha"
 * and "family", and "anna+boris".
 */
export class Family {
  readonly people: Person[]
  readonly devices: TestDevice[] = []

  constructor(people: Person[]) {
    this.people = people
  }

  /** "anna2" is Anna's second device. */
  add(name: string, platform: Platform): TestDevice {
    const person = this.people.find((one) => nameOf(one) === name.replace(/\d+$/, ''))!
    const device = new TestDevice(name, person, platform)
    this.devices.push(device)
    return device
  }

  devicesOf = (person: Person): TestDevice[] => this.devices.filter((device) => device.person === person)
  /** Nobody speaks with himself. */
  directChatsOf = ({ person }: TestDevice): string[] =>
    this.people.filter((other) => other !== person).map((other) => [other, person].map(nameOf).toSorted().join('+'))
  chatsOf = (device: TestDevice): string[] => [...GROUPS, ...this.directChatsOf(device)]
  isIn = ({ person }: TestDevice, chat: string): boolean =>
    GROUPS.includes(chat) || chat.split('+').includes(nameOf(person))

  /** Under which address that device knows a chat. */
  jidOf({ person }: TestDevice, chat: string): string {
    const [, run] = this.people[0]!.name.split('-')
    if (GROUPS.includes(chat)) return `${chat}-${run}@groups.${person.jid.split('@')[1]}`
    return this.people.find((other) => other !== person && chat.split('+').includes(nameOf(other)))!.jid
  }

  shown = (device: TestDevice, chat: string): readonly ChatMessage[] =>
    device.does(({ messagesWith }) => messagesWith(this.jidOf(device, chat)))

  /** In the open chat, as everybody does. Answers the message's id. */
  write(device: TestDevice, chat: string, words: string, replyTo?: ChatMessage): string {
    device.does(({ sendChatMessage, useSession }) => {
      useSession.getState().setActive(this.jidOf(device, chat))
      const quote = replyTo && { id: replyTo.id, body: replyTo.body, from: replyTo.from }
      sendChatMessage(this.jidOf(device, chat), words, { replyTo: quote }).catch(() => {}) // it shows what went wrong
    })
    const written = this.shown(device, chat).findLast(({ mine, body }) => mine && body === words)
    if (!written) throw new Error(`${device.name} couldn't write "${words}"`)
    return written.id
  }

  deleteForMe = (device: TestDevice, chat: string, message: ChatMessage): Promise<void> =>
    device.does(({ askToDeleteForMe }) => askToDeleteForMe(this.jidOf(device, chat), message))
  deleteForAll = (device: TestDevice, chat: string, message: ChatMessage): Promise<void> =>
    device.does(({ askToDeleteForEveryone }) =>
      askToDeleteForEveryone(this.jidOf(device, chat), message, GROUPS.includes(chat)),
    )
  clear = (device: TestDevice, chat: string): Promise<void> =>
    device.does(({ clearChatHistory }) => clearChatHistory(this.jidOf(device, chat)))
  /** Only a chat of two: whoever removes a group leaves it. */
  remove = (device: TestDevice, chat: string): Promise<void> =>
    device.does(({ deleteChat }) => deleteChat({ peer: this.jidOf(device, chat), room: false, unroster: false }))

  /** Everybody scrolls up in all his chats: plain pages read them from the archive only then. */
  async scrollUp(isNeeded = ({ platform }: TestDevice): boolean => platform === 'web'): Promise<void> {
    for (const device of this.devices)
      for (const chat of this.chatsOf(device)) {
        const jid = this.jidOf(device, chat)
        await inTime(device.does(({ ensureChatHistoryLoaded }) => ensureChatHistoryLoaded(jid)))
        if (!isNeeded(device)) continue
        // While something else reads there, he finds nothing, and scrolls again.
        for (let tries = 0; tries < 3; tries++)
          while (await inTime(device.does(({ loadOlderChatHistory }) => loadOlderChatHistory(jid)))) tries = 0
      }
  }

  /** Somebody compares the fingerprints of a friend's devices, or of his own others. */
  async confirm(
    device: TestDevice,
    { jid }: Person,
    isMeant: (deviceId: number) => boolean = () => true,
  ): Promise<void> {
    const isHis = jid === device.person.jid
    const rows = await inTime(
      device.does(async (it) => (isHis ? (await it.listOwnDevices()).others : await it.listContactDevices(jid))),
    )
    for (const { deviceId, fingerprint, active } of rows)
      if (active && isMeant(deviceId))
        device.does(({ setContactDeviceTrust, setDeviceTrust, announce }) => {
          if (!isHis) return setContactDeviceTrust(jid, deviceId, 'verified', fingerprint)
          setDeviceTrust(jid, deviceId, 'verified', { expectedFingerprint: fingerprint })
          announce('tremzor-own-device-verified')
        })
  }
  /** Everybody compares all fingerprints. */
  async confirmAll(): Promise<void> {
    for (const device of this.devices) for (const person of this.people) await this.confirm(device, person)
  }

  /** Everybody enters all groups, and lets the others read there. */
  async meetInGroups(): Promise<void> {
    const first = this.people.map((person) => this.devicesOf(person)[0]!)
    for (const device of first)
      for (const chat of GROUPS) {
        const room = this.jidOf(device, chat)
        await inTime(device.does(({ joinMuc }) => joinMuc(room)))
        await inTime(device.does(({ upsertBookmark }) => upsertBookmark(room, chat, true)))
      }
    await pass(5000)
    for (const device of this.devices) this.letAllRead(device)
    await pass(60_000) // by then also a browser that is killed knows of it
  }

  /** Whoever is in the groups may read what that device writes there. */
  letAllRead(device: TestDevice): void {
    const { jid } = device.person
    const others = this.people.map((person) => person.jid).filter((other) => other !== jid)
    device.does(({ saveRoomRecipients }) => {
      for (const chat of GROUPS) saveRoomRecipients(jid, this.jidOf(device, chat), others)
    })
  }

  /** All computers sleep. */
  async sleep(ms: number): Promise<void> {
    const awake = this.devices.filter(({ hasLine }) => hasLine)
    for (const device of awake) await device.loses('network')
    await sleepAll(ms)
    for (const device of awake) await device.getsBack()
    await pass(QUIET_MS)
  }

  /** Every device runs and is online. */
  async comesTogether(): Promise<void> {
    const slowest = Math.max(...this.devices.map(({ program }) => program.lagMs)) // so long its last words still take
    for (const device of this.devices) {
      if (!device.isOpen) await device.open()
      if (device.program.isAsleep) device.program.wake()
      device.program.lagMs = 0
      if (!device.hasLine) await device.getsBack()
    }
    for (let n = 0; n < 200 && !this.devices.every(({ isReady }) => isReady); n++) await pass(1000)
    await pass(slowest + QUIET_MS)
  }

  /** What happens to everybody's devices. */
  readonly troubles: Record<string, Step> = {
    'loses its line': { often: 6, may: ({ hasLine }) => hasLine, does: (device) => device.loses('network') },
    'has its line back': {
      often: 9,
      may: (device) => device.isOpen && !device.hasLine,
      does: (device) => device.getsBack(),
    },
    'has a slow line': {
      often: 2,
      may: ({ hasLine, program }) => hasLine && program.lagMs === 0,
      does: ({ program }, { pick }) => (program.lagMs = pick([1, 3, 7]) * 1000),
    },
    'has a full storage': {
      often: 0.5,
      may: ({ isOpen, disk }) => isOpen && !disk.local.isFull,
      does: ({ disk }) => (disk.local.room = 0),
    },
    'has room again': {
      often: 1,
      may: ({ isOpen, disk }) => isOpen && disk.local.isFull,
      does: ({ disk }) => (disk.local.room = Infinity),
    },
    'is closed': { often: 3, does: (device) => device.close('closed') },
    'is killed': { often: 2, does: (device, { pick }) => device.close('killed', pick([0, 0, 5, 60]) * 1000) },
    starts: { often: 9, may: (device) => !device.isOpen, does: (device) => device.open() },
    'minutes go by': { often: 5, who: 'all', does: (_, { pick }) => pass(pick([0.3, 1.5, 5]) * 60_000) },
    'hours go by': { often: 4, who: 'all', does: (_, { pick }) => this.sleep(pick([8, 24, 150]) * HOUR) },
  }

  /** Where a program can stop for a while, as phones do it with those in the background. */
  readonly naps: Record<string, Step> = {
    'falls asleep': { often: 3, may: ({ isAwake }) => isAwake, does: ({ program }) => program.sleep() },
    'wakes up': {
      often: 9,
      may: ({ isOpen, isAwake }) => isOpen && !isAwake,
      does: ({ program }) => program.wake(),
    },
  }
}

/** "anna": each life has people of its own, with longer names. */
export const nameOf = ({ name }: Pick<Person, 'name'>): string => name.split('-')[0]!

/** All devices have started, one after the other: `{ anna1: 'desktop', anna2: 'web', boris1: 'phone' }`. */
export async function moveIn(
  cast: Record<string, Platform>,
  wireMore?: (device: TestDevice) => ReturnType<WireMore>,
): Promise<Family> {
  const names = new Set(Object.keys(cast).map((name) => name.replace(/\d+$/, '')))
  const family = new Family(await makePeople(...names))
  for (const [name, platform] of Object.entries(cast)) {
    const device = family.add(name, platform)
    if (wireMore) device.wireMore = () => wireMore(device)
    await device.open()
    await pass(3000)
  }
  await settle()
  return family
}
