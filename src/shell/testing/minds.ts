import type { TestDevice } from '@/shell/testing/device'
import { type Family, GROUPS } from '@/shell/testing/family'
import type { Written } from '@/shell/testing/writtenKeys'
import type { Person } from '@/xmpp/testing/people'

/* What people have decided about each other's devices, and who must therefore get a key, or may get one. */

/** What the user of a device has decided there, by device ids. */
export interface Mind {
  /** Those that count until refused: each person's when this device first saw him, and all that were ever confirmed. */
  known: Map<string, Set<number>>
  confirmed: Set<number>
  refused: Set<number>
  /** People of whom he ever confirmed a device: of theirs, no other counts any more. */
  strict: Set<string>
  /** Who may read him, by group. */
  allowed: Map<string, Set<string>>
}

const newMind = (): Mind => ({
  known: new Map(),
  confirmed: new Set(),
  refused: new Set(),
  strict: new Set(),
  allowed: new Map(),
})

export class Minds {
  private readonly family: Family
  private readonly minds = new Map<TestDevice, Mind>()
  private readonly ids = new Map<TestDevice, number>()
  /** Devices that others know, and that nobody here uses. */
  private readonly strangers: TestDevice[] = []

  constructor(family: Family) {
    this.family = family
  }

  of(device: TestDevice): Mind {
    const mind = this.minds.get(device) ?? newMind()
    this.minds.set(device, mind)
    return mind
  }
  set = (device: TestDevice, mind: Mind): void => void this.minds.set(device, mind)
  idOf = (device: TestDevice): number => this.ids.get(device) ?? 0
  addStranger(device: TestDevice, id: number): void {
    this.strangers.push(device)
    this.ids.set(device, id)
  }
  private all = () => [...this.family.devices, ...this.strangers]
  ownerOf = (id: number): TestDevice | undefined => this.all().find((device) => this.idOf(device) === id)
  private listed(device: TestDevice, jid: string): TestDevice[] {
    const known = device.does(({ knownDeviceIds }) => knownDeviceIds(jid))
    return this.all().filter((other) => other.person.jid === jid && known.includes(this.idOf(other)))
  }

  /** The first list that a device sees of somebody counts as his devices. */
  meet(devices: readonly TestDevice[] = this.family.devices): void {
    for (const device of devices.filter(({ isOpen }) => isOpen)) {
      const id = device.does(({ omemo }) => omemo.deviceId)
      // Until its owner is signed in again, a computer that was lent still has the guest's id.
      if (id && !this.ownerOf(id)) this.ids.set(device, id)
      const { known } = this.of(device)
      for (const { jid } of this.family.people) {
        const roster = device.does(({ deviceRoster }) => deviceRoster(jid))
        if (roster && !known.has(jid)) known.set(jid, new Set([...roster].map(Number)))
      }
    }
  }

  knows = (device: TestDevice, other: TestDevice): boolean =>
    device === other || this.of(device).known.get(other.person.jid)?.has(this.idOf(other)) === true
  /** Whether a device may get keys from that one, and is believed there. */
  trusts = (device: TestDevice, other: TestDevice): boolean =>
    this.knows(device, other) && !this.of(device).refused.has(this.idOf(other))

  /** Whom a text must reach; none while its writer has to decide something first. */
  readersOf({ by, chat }: { by: TestDevice; chat: string }): TestDevice[] | undefined {
    const { refused, confirmed, allowed } = this.of(by)
    const own = this.listed(by, by.person.jid).filter((other) => other !== by && this.trusts(by, other))
    const isGroup = GROUPS.includes(chat)
    const people = isGroup ? [...(allowed.get(chat) ?? [])] : [this.family.jidOf(by, chat)]
    const theirs = people.flatMap((jid) => this.listed(by, jid)).filter((other) => !refused.has(this.idOf(other)))
    const readers = isGroup ? theirs.filter((other) => this.trusts(by, other)) : theirs
    const mustAsk = !isGroup && theirs.some((other) => !confirmed.has(this.idOf(other)))
    return readers.length === 0 || mustAsk ? undefined : [...own, ...readers]
  }

  /** What can't leave waits for a decision, and for nothing else. */
  unsent(text: { by: TestDevice; chat: string; id: string; words: string }): string[] {
    const { by, chat, id, words } = text
    const phase = by.does(({ useTextOutbox }) => useTextOutbox.getState().phase[id]) ?? 'nowhere'
    if (this.readersOf(text)) return [`${by.name}'s ${words} should have left, and is ${phase}`]
    const reasons = GROUPS.includes(chat) ? ['reader'] : ['trust', 'reader']
    return reasons.includes(phase) ? [] : [`${by.name}'s ${words} can't leave, and is ${phase}`]
  }

  /** Who gets a key and mustn't. */
  wrongKeys(device: TestDevice, { id, to, isGroup, kind, keys }: Written, isText: boolean): string[] {
    // What takes words back goes to all who may have them, and a request for a lost text holds no secret.
    if (id.startsWith('rt') || id.startsWith('omrec')) return []
    const { confirmed, strict, allowed } = this.of(device)
    const group = GROUPS.find((chat) => this.family.jidOf(device, chat) === to)
    const isAnswer = kind === 'call' && to.includes('/') // for whichever device calls
    return [...keys].flatMap(([rid, jid]) => {
      const reader = this.ownerOf(rid)
      if (reader === device) return []
      if (!reader) return [`a key for ${rid}, whom nobody knows`]
      const { person } = reader
      const whys: string[] = []
      if (jid && jid !== person.jid) whys.push(`under the name ${jid}`)
      if (!this.trusts(device, reader)) whys.push('which is new or refused')
      if (person !== device.person) {
        if (group && !allowed.get(group)?.has(person.jid)) whys.push('who isn’t allowed')
        if (!isGroup && !isAnswer && (isText || strict.has(person.jid)) && !confirmed.has(rid))
          whys.push('which isn’t confirmed')
      }
      return whys.map((why) => `a key for ${reader.name}, ${why}`)
    })
  }

  /** Somebody compares fingerprints. What these devices wrote before counts, too. */
  confirm(device: TestDevice, person: Person, isMeant: (other: TestDevice) => boolean = () => true): Promise<void> {
    const { known, confirmed, refused, strict } = this.of(device)
    return this.family.confirm(device, person, (id) => {
      const other = this.ownerOf(id)
      if (!other || confirmed.has(id) || !isMeant(other)) return false
      confirmed.add(id)
      known.get(person.jid)?.add(id)
      refused.delete(id)
      if (person !== device.person) strict.add(person.jid)
      return true
    })
  }

  refuse(device: TestDevice, other: TestDevice): void {
    const { confirmed, refused } = this.of(device)
    refused.add(this.idOf(other))
    confirmed.delete(this.idOf(other))
    device.does(({ refuseDevices }) => refuseDevices(other.person.jid, [this.idOf(other)]))
  }

  /** Everybody of the groups may read there what that device writes. */
  allowAll(device: TestDevice): void {
    const others = this.family.people.filter((person) => person !== device.person)
    for (const chat of GROUPS) this.of(device).allowed.set(chat, new Set(others.map(({ jid }) => jid)))
    this.family.letAllRead(device)
  }
  allow(device: TestDevice, chat: string, { jid }: Person): void {
    const { allowed } = this.of(device)
    allowed.set(chat, new Set(allowed.get(chat)).add(jid))
    const room = this.family.jidOf(device, chat)
    device.does(({ addRoomRecipient }) => addRoomRecipient(device.person.jid, room, jid))
  }
  shutOut(device: TestDevice, chat: string, { jid }: Person): void {
    this.of(device).allowed.get(chat)?.delete(jid)
    const room = this.family.jidOf(device, chat)
    device.does(({ refuseInRoom }) => refuseInRoom(device.person.jid, room, [jid]))
  }
}
