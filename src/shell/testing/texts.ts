import type { ChatMessage } from '@/core/session/chatMessage'
import { reactionsOf } from '@/core/session/reactions'
import type { TestDevice } from '@/shell/testing/device'
import { type Family, GROUPS } from '@/shell/testing/family'
import type { Choice, Step } from '@/shell/testing/life'
import { disorder } from '@/shell/testing/order'
import { pass } from '@/shell/testing/simulation'

/*
 * What people write, change and delete in their chats, and what must therefore be on each device.
 *
 * | Somebody           | On his device                                                               | On all others |
 * | ------------------ | --------------------------------------------------------------------------- | ------------- |
 * | deletes a text     | it stays away (`hiddenOn`)                                                  | it stays      |
 * | deletes it for all | it is gone (`isDeleted`)                                                    | it is gone    |
 * | clears a chat      | its texts stay away; one that hadn't come yet may or may not (`unsureOn`)   | they stay     |
 * | removes a chat     | likewise, until somebody else writes: the chat returns with that text alone | they stay     |
 *
 * What hadn't left by then may have arrived or not (`isUnsure`): nobody is blamed for it.
 */

/** All that somebody reacts with on a text. */
interface Word {
  emojis: string[]
  /** Devices that may not know of it. */
  unsureOn: Set<TestDevice>
}

export interface Text {
  id: string
  chat: string
  by: TestDevice
  at: number
  /** What it said first, and what it says now. */
  versions: string[]
  /** When it was last edited, or deleted for all, and by which devices. */
  changedAt?: number
  changedBy: Set<TestDevice>
  /** How many quiet moments were before it: what came later stands below. */
  age: number
  isDeleted?: true
  /** It may be there or not: it was on its way when it was deleted, or a backup is older than that. */
  isUnsure?: true
  /** Two devices edited it, of which one had no line: either may have the last word. */
  isContested?: true
  /** Devices on which it was deleted, and those that may have it or not. */
  hiddenOn: Set<TestDevice>
  unsureOn: Set<TestDevice>
  /** By people's addresses. */
  reactions: Map<string, Word>
  /** Who has read it in a group, as any device of its writer has ever told. */
  readBy: Set<string>
}

export class Texts {
  readonly all: Text[] = []
  private quietMoments = 0
  /** Chats that were removed on a device: they return with what somebody else writes. */
  private readonly removed = new Map<TestDevice, Set<string>>()
  private readonly family: Family

  constructor(family: Family) {
    this.family = family
  }

  find = (chat: string, id: string): Text | undefined => this.all.find((text) => text.chat === chat && text.id === id)
  isOwn = (device: TestDevice, text: Text): boolean => text.by.person === device.person
  private removedOn(device: TestDevice): Set<string> {
    const chats = this.removed.get(device) ?? new Set()
    this.removed.set(device, chats)
    return chats
  }

  write = (
    device: TestDevice,
    { pick, number }: Choice,
    replyTo?: ChatMessage,
    chat = pick(this.family.chatsOf(device)),
  ): Text => {
    const words = `Привет №${number()}.`
    const text: Text = {
      id: '',
      chat,
      by: device,
      at: Date.now(),
      versions: [words],
      changedBy: new Set(),
      age: this.quietMoments,
      hiddenOn: new Set(),
      unsureOn: new Set(),
      reactions: new Map(),
      readBy: new Set(),
    }
    this.all.push(text)
    text.id = this.family.write(device, chat, words, replyTo)
    this.removedOn(device).delete(chat)
    for (const [other, chats] of this.removed)
      if (chats.has(chat) && this.isOwn(other, text)) text.unsureOn.add(other)
      else if (other.hasLine && this.family.isIn(other, chat)) chats.delete(chat)
    return text
  }

  private change(device: TestDevice, text: Text): void {
    text.changedAt = Date.now()
    text.changedBy.add(device)
  }
  private edit(device: TestDevice, { number }: Choice, text: Text): void {
    const words = `${text.versions[0]} Нет, позже ${number()}!`
    device.does(({ correctMessage }) => correctMessage(this.family.jidOf(device, text.chat), text.id, words))
    text.versions.push(words)
    this.change(device, text)
    if (!this.family.devicesOf(device.person).every(({ isReady }) => isReady)) text.isContested = true
  }

  /** One of the newest that stand in some chat there. */
  private pick(
    device: TestDevice,
    { pick }: Choice,
    which: (text: Text, message: ChatMessage) => boolean = (_, { omemoError }) => !omemoError,
  ) {
    const chat = pick(this.family.chatsOf(device))
    const newest = this.family.shown(device, chat).slice(-8)
    const found = newest.flatMap((message) => {
      const text = message.retracted ? undefined : this.find(chat, message.id)
      return text && which(text, message) ? [{ text, message }] : []
    })
    const one = pick(found, ({ text }) => /№(\d+)/.exec(text.versions[0]!)![1]!)
    return { ...one, jid: this.family.jidOf(device, chat) }
  }

  /** Whoever empties a chat also drops what waits there. */
  private empty(device: TestDevice, chat: string): void {
    const shown = this.family.shown(device, chat)
    const { changes } = device.does(({ useTextOutbox }) => useTextOutbox.getState())
    const waiting = device.does(({ getTextOutbox }) => getTextOutbox().items())
    for (const text of this.all.filter((one) => one.chat === chat)) {
      if (waiting.some(({ change }) => change?.kind === 'reactions')) this.mayMissReactions(text, this.family.devices)
      const message = shown.find(({ id }) => id === text.id)
      if (message) text.hiddenOn.add(device)
      else text.unsureOn.add(device)
      if (message?.receipt === 'sending' || text.id in changes) text.isUnsure = true
    }
  }

  mayMissReactions(text: Text, devices: readonly TestDevice[]): void {
    for (const { unsureOn } of text.reactions.values()) for (const device of devices) unsureOn.add(device)
  }
  /** Whose last word on the text a device doesn't show. */
  wrongReactions(device: TestDevice, text: Text, message: ChatMessage): string[] {
    return [...text.reactions].flatMap(([jid, { emojis, unsureOn }]) => {
      const shown = reactionsOf(message, jid)
      const isRight = unsureOn.has(device) || shown.toSorted().join() === emojis.toSorted().join()
      return isRight ? [] : [`${jid.split('-')[0]} reacts with "${shown.join('')}", not "${emojis.join('')}"`]
    })
  }

  /** Whoever once stood below an own text as its reader stands there on all devices, from then on. */
  noteReaders(): void {
    for (const device of this.family.devices.filter(({ isOpen }) => isOpen))
      for (const chat of GROUPS)
        for (const { id, mine, readBy = [] } of this.family.shown(device, chat))
          if (mine) for (const nick of readBy) this.find(chat, id)?.readBy.add(nick)
  }
  /** That a writer lets somebody read shows in what that one has read. Where some of it is gone, less may be told. */
  missingReaders(device: TestDevice, text: Text, { readBy = [] }: ChatMessage): string[] {
    const here = new Set(this.family.shown(device, text.chat).map(({ id }) => id))
    if (this.all.some(({ chat, id }) => chat === text.chat && !here.has(id))) return []
    const missing = [...text.readBy].filter((nick) => this.isOwn(device, text) && !readBy.includes(nick))
    return missing.map((nick) => `${nick.split('-')[0]} has read it, which isn't told`)
  }

  /** Those that stand there now: a backup holds them. */
  shownOn = (device: TestDevice): Text[] =>
    this.family
      .chatsOf(device)
      .flatMap((chat) =>
        this.family.shown(device, chat).flatMap(({ id, retracted }) => (!retracted && this.find(chat, id)) || []),
      )
  /** What a backup held stands there again. */
  takeBack(device: TestDevice, shown: readonly Text[]): void {
    for (const text of this.all) this.mayMissReactions(text, [device])
    for (const text of shown) {
      this.removedOn(device).delete(text.chat)
      if (!text.hiddenOn.delete(device)) continue
      text.isContested = true // the file has the words of its day
      if (text.isDeleted) text.isUnsure = true
    }
  }

  /** All is there now: what comes later stands below. */
  closePage(): void {
    for (const [device, chats] of this.removed)
      for (const chat of chats) if (this.family.shown(device, chat).length > 0) chats.delete(chat)
    this.quietMoments++
  }

  disorderIn(chat: string, counts: (device: TestDevice, text: Text | undefined) => boolean = () => true): string[] {
    const devices = this.family.devices.filter((device) => this.family.isIn(device, chat))
    const idsOn = (device: TestDevice) =>
      this.family.shown(device, chat).flatMap(({ id }) => (counts(device, this.find(chat, id)) ? [id] : []))
    return disorder(
      new Map(devices.map((device) => [`${device.name} in ${chat}`, idsOn(device)])),
      (id) => this.find(chat, id)?.versions[0] ?? id,
    )
  }

  /** What doesn't open in a chat of two is asked for again as soon as somebody looks at it. */
  askAgain(): void {
    for (const device of this.family.devices.filter(({ isReady }) => isReady))
      for (const chat of this.family.directChatsOf(device))
        for (const { id, omemoError, mine } of this.family.shown(device, chat))
          if (omemoError && !mine)
            device.does(
              ({ requestMessageRecovery }) => void requestMessageRecovery(this.family.jidOf(device, chat), id),
            )
  }

  readonly steps: Record<string, Step> = {
    writes: { often: 34, does: this.write },
    answers: {
      often: 3,
      does: (device, choice) => {
        const { text, message } = this.pick(device, choice)
        this.write(device, choice, message, text.chat)
      },
    },
    edits: {
      often: 5,
      does: (device, choice) => {
        const { changes } = device.does(({ useTextOutbox }) => useTextOutbox.getState())
        const isLeaving = ({ id }: Text) => changes[id]?.change.kind === 'retract' // the program refuses to edit it
        const { text } = this.pick(
          device,
          choice,
          (one, { omemoError }) => !omemoError && this.isOwn(device, one) && !isLeaving(one),
        )
        this.edit(device, choice, text)
      },
    },
    'writes and edits it': {
      often: 2,
      does: (device, choice) => this.edit(device, choice, this.write(device, choice)),
    },
    'deletes for all': {
      often: 3,
      does: (device, choice) => {
        const { text, message } = this.pick(device, choice, (one) => this.isOwn(device, one))
        text.isDeleted = true
        this.change(device, text)
        return this.family.deleteForAll(device, text.chat, message)
      },
    },
    deletes: {
      often: 2,
      does: (device, choice) => {
        const { text, message } = this.pick(device, choice, () => true)
        if (message.receipt === 'sending') text.isUnsure = true
        text.hiddenOn.add(device)
        return this.family.deleteForMe(device, text.chat, message)
      },
    },
    'reacts to': {
      often: 3,
      does: (device, choice) => {
        const { text, message, jid } = this.pick(device, choice)
        const emoji = choice.pick(['👍', '❤️'])
        const me = device.person.jid
        device.does(({ toggleReaction }) => toggleReaction(jid, message, emoji))
        const reacted = this.family.shown(device, text.chat).find(({ id }) => id === message.id)!
        text.reactions.set(me, { emojis: reactionsOf(reacted, me), unsureOn: new Set() })
      },
    },
    'looks into': {
      often: 6,
      does: (device, { pick }) => {
        const jid = this.family.jidOf(device, pick(this.family.chatsOf(device)))
        device.does(({ useSession }) => useSession.getState().setActive(jid))
      },
    },
    clears: {
      often: 0.8,
      does: (device, { pick }) => {
        const chat = pick(this.family.chatsOf(device))
        this.empty(device, chat)
        return this.family.clear(device, chat)
      },
    },
    'removes the chat': {
      often: 0.8,
      does: (device, { pick }) => {
        const chat = pick(this.family.directChatsOf(device))
        this.empty(device, chat)
        this.removedOn(device).add(chat)
        return this.family.remove(device, chat)
      },
    },
    'starts and writes': {
      often: 2,
      may: ({ isOpen }) => !isOpen,
      does: async (device, choice) => {
        await device.open()
        this.write(device, choice)
      },
    },
    'writes and is gone': {
      often: 3,
      does: async (device, choice) => {
        this.write(device, choice)
        const onDisk = device.disk.local.isFull ? 30 : 0 // then only the database has it, and takes a moment
        await pass(choice.pick([onDisk, 30, 500, 2000]))
        const how = choice.pick(['closed', 'killed', 'offline'] as const)
        await (how === 'offline' ? device.loses('network') : device.close(how))
      },
    },
  }
}
