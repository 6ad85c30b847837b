import type { ChatMessage } from '@/core/session/chatMessage'
import type { BackupEnvelope } from '@/crypto/backup/backupFile'
import { BACKUP_PASSWORD, type TestDevice } from '@/shell/testing/device'
import { Disk } from '@/shell/testing/disk'
import { GROUPS, moveIn } from '@/shell/testing/family'
import { type Choice, type Life, lives } from '@/shell/testing/life'
import { inTime, pass } from '@/shell/testing/simulation'

/*
 * What was written stays: each chat holds it once, in one order and with its last words, on all devices. What was deleted
 * is gone.
 *
 * A step is tried by its name: STORY="anna1 writes dacha 1, anna1 edits dacha 1 2, quiet" npx vitest run src/shell/lives/kept --silent=false
 * What devices can do stands in `loadParts` of `testing/device.ts`.
 */

const TWO_WEEKS_MS = 14 * 24 * 60 * 60 * 1000

interface Text {
  id: string
  chat: string
  by: TestDevice
  /** What it said first, and what it says now. */
  versions: string[]
  /** When it was last edited, or deleted for all. */
  changedAt?: number
  /** How many quiet moments were before it: what came later stands below. */
  age: number
  isDeleted?: true
  /** It was taken back while it was on its way: it may have arrived or not. */
  isOpen?: true
  /** Two devices edited it, of which one had no line: either may have the last word. */
  isContested?: true
  /** Devices on which it was deleted, and those that may have it or not. */
  hiddenOn: Set<TestDevice>
  openOn: Set<TestDevice>
}

async function begin(): Promise<Life> {
  const family = await moveIn({ anna1: 'desktop', anna2: 'web', boris1: 'phone', boris2: 'desktop', clara1: 'desktop' })
  await family.confirmAll()
  await family.meetInGroups()

  const texts: Text[] = []
  let quietMoments = 0
  /** Chats that were removed on a device: they return with what somebody else writes. */
  const removed = new Map(family.devices.map((device) => [device, new Set<string>()]))

  /** The last backup of each device, and what it showed then. */
  const backups = new Map<TestDevice, { file: BackupEnvelope; shown: Text[] }>()
  /** A new computer shows what it missed in two weeks, and nothing older that it can't open: nobody is asked for that. */
  const readsSince = new Map<TestDevice, number>()

  const textOf = (chat: string, id: string) => texts.find((text) => text.chat === chat && text.id === id)
  const isOwn = (device: TestDevice, text: Text) => text.by.person === device.person
  const knowsAll = (device: TestDevice) => family.devicesOf(device.person).every(({ isReady }) => isReady)

  function write(
    device: TestDevice,
    { pick, number }: Choice,
    replyTo?: ChatMessage,
    chat = pick(family.chatsOf(device)),
  ): Text {
    const words = `Привет №${number()}.`
    const id = family.write(device, chat, words, replyTo)
    const text: Text = {
      id,
      chat,
      by: device,
      versions: [words],
      age: quietMoments,
      hiddenOn: new Set(),
      openOn: new Set(),
    }
    texts.push(text)
    removed.get(device)!.delete(chat)
    for (const [other, chats] of removed)
      if (chats.has(chat) && isOwn(other, text)) text.openOn.add(other)
      else if (other.hasLine && family.isIn(other, chat)) chats.delete(chat)
    return text
  }

  function edit(device: TestDevice, { number }: Choice, text: Text, jid: string): void {
    const words = `${text.versions[0]} Нет, позже ${number()}!`
    device.does(({ correctMessage }) => correctMessage(jid, text.id, words))
    text.versions.push(words)
    text.changedAt = Date.now()
    if (!knowsAll(device)) text.isContested = true
  }

  /** One of the newest that stand in some chat there. */
  function pickText(device: TestDevice, { pick }: Choice, which: (text: Text) => boolean) {
    const chat = pick(family.chatsOf(device))
    const newest = family.shown(device, chat).slice(-8)
    const found = newest.flatMap((message) => {
      const text = message.retracted ? undefined : textOf(chat, message.id)
      return text && which(text) ? [{ text, message, toString: () => /№(\d+)/.exec(text.versions[0]!)![1]! }] : []
    })
    return { ...pick(found), jid: family.jidOf(device, chat) }
  }

  const isOnItsWay = ({ id, chat, by }: Text) =>
    by.isOpen && family.shown(by, chat).some((message) => message.id === id && message.receipt === 'sending')

  /** Whoever empties a chat also drops what waits there. */
  function empty(device: TestDevice, chat: string): void {
    const shown = family.shown(device, chat)
    for (const text of texts.filter((one) => one.chat === chat)) {
      const message = shown.find(({ id }) => id === text.id)
      if (message) text.hiddenOn.add(device)
      else text.openOn.add(device)
      if (
        message?.receipt === 'sending' ||
        device.does(({ useTextOutbox }) => text.id in useTextOutbox.getState().changes)
      )
        text.isOpen = true
    }
  }

  /** What a backup held stands there again. */
  function takeBack(device: TestDevice, shown: readonly Text[]): void {
    for (const text of shown) {
      removed.get(device)!.delete(text.chat)
      if (!text.hiddenOn.delete(device)) continue
      text.isContested = true // the file has the words of its day
      if (text.isDeleted) text.isOpen = true
    }
  }

  /** What doesn't open in a chat of two is asked for again as soon as somebody looks at it. */
  function askAgain(): void {
    for (const device of family.devices.filter(({ isReady }) => isReady))
      for (const chat of family.directChatsOf(device))
        for (const { id, omemoError, mine } of family.shown(device, chat))
          if (omemoError && !mine)
            device.does(({ requestMessageRecovery }) => void requestMessageRecovery(family.jidOf(device, chat), id))
  }

  /**
   * The keys of what was written, edited and deleted since the backup went with the lost computer. Only friends are asked
   * for it again, as long as they have it, and not for what they said in a group.
   */
  const mayMissNews = (device: TestDevice, text: Text) =>
    text.openOn.has(device) &&
    (GROUPS.includes(text.chat) ||
      isOwn(device, text) ||
      text.hiddenOn.has(text.by) ||
      (text.changedAt ?? Infinity) < (readsSince.get(device) ?? 0))
  const mayStayClosed = (device: TestDevice, text: Text) => text.by !== device && mayMissNews(device, text)
  const isLostChange = (device: TestDevice, chat: string, { id }: ChatMessage) =>
    /^(ed|rt)/.test(id) && texts.some((text) => text.chat === chat && mayMissNews(device, text))

  function faultsOf(device: TestDevice, chat: string): string[] {
    const faults: string[] = []
    const list = family.shown(device, chat)
    const shown = list.filter(({ retracted }) => !retracted)
    for (const message of shown) {
      const text = textOf(chat, message.id)
      if (message.omemoError && isLostChange(device, chat, message)) continue
      if (message.omemoError && !(text && mayStayClosed(device, text)))
        faults.push(`"${message.body}" instead of ${text?.versions[0]}`)
      else if (!text) faults.push(`nobody wrote "${message.body}"`)
      if (message.receipt === 'sending' || message.receipt === 'failed')
        faults.push(`"${message.body}" is ${message.receipt}`)
    }
    for (const text of texts) {
      if (text.chat !== chat || text.isOpen) continue
      const first = text.versions[0]!
      const own = shown.filter(({ id }) => id === text.id)
      // An own answer that waited through a restart quotes it until the next one.
      const quotesIt = ({ mine, replyToBody }: ChatMessage) => !mine && replyToBody?.includes(first)
      const traces = list.filter((message) => message.body.includes(first) || quotesIt(message))
      if (text.isDeleted && traces.length > 0 && !mayMissNews(device, text))
        faults.push(`deleted for all, but there: "${first}"`)
      if (text.isDeleted) continue
      if (text.hiddenOn.has(device)) {
        if (own.length > 0) faults.push(`is back: "${first}"`)
      } else if (own.length !== 1 && !text.openOn.has(device)) faults.push(`${own.length} times "${first}"`)
      const words = own[0]?.omemoError ? undefined : own[0]?.body
      const mayBeOld = text.isContested || mayMissNews(device, text)
      if (words !== undefined && !text.versions.slice(mayBeOld ? 0 : -1).includes(words))
        faults.push(`says "${words}", not "${text.versions.at(-1)}"`)
    }
    const ages = shown.flatMap(({ id }) => textOf(chat, id)?.age ?? [])
    if (ages.some((age, at) => age < ages[at - 1]!)) faults.push('old after new')
    return faults.map((fault) => `${device.name} in ${chat}: ${fault}`)
  }

  /** Everybody who has two texts has them in the same order. */
  function disorder(chat: string): string[] {
    const orders = family.devices
      .filter((device) => family.isIn(device, chat))
      .map((device) => ({ device, ids: family.shown(device, chat).map(({ id }) => id) }))
      .toSorted((a, b) => b.ids.length - a.ids.length)
    const [longest] = orders
    const first = (id?: string) => textOf(chat, id ?? '')?.versions[0] ?? id
    return orders.flatMap(({ device, ids }) => {
      const common = ids.filter((id) => longest!.ids.includes(id))
      const theirs = longest!.ids.filter((id) => ids.includes(id))
      const at = common.findIndex((id, place) => id !== theirs[place])
      return at < 0
        ? []
        : [
            `${device.name} in ${chat}: "${first(common[at])}" stands where ${longest!.device.name} has "${first(theirs[at])}"`,
          ]
    })
  }

  return {
    family,
    steps: {
      ...family.troubles,
      writes: { often: 34, does: write },
      answers: {
        often: 3,
        does: (device, choice) => {
          const { text, message } = pickText(device, choice, () => true)
          write(device, choice, message, text.chat)
        },
      },
      edits: {
        often: 5,
        does: (device, choice) => {
          const changes = device.does(({ useTextOutbox }) => useTextOutbox.getState().changes)
          const isLeaving = ({ id }: Text) => changes[id]?.change.kind === 'retract' // the program refuses to edit it
          const { text, jid } = pickText(device, choice, (one) => isOwn(device, one) && !isLeaving(one))
          edit(device, choice, text, jid)
        },
      },
      'writes and edits it': {
        often: 2,
        does: (device, choice) => {
          const text = write(device, choice)
          edit(device, choice, text, family.jidOf(device, text.chat))
        },
      },
      'deletes for all': {
        often: 3,
        does: (device, choice) => {
          const { text, message, jid } = pickText(device, choice, (one) => isOwn(device, one))
          text.isDeleted = true
          text.changedAt = Date.now()
          device.does(({ dropQueuedText, deleteMessagesForMe, retractMessages }) =>
            dropQueuedText(text.id) === 'queued'
              ? deleteMessagesForMe(jid, [message])
              : retractMessages(jid, [message]),
          )
        },
      },
      deletes: {
        often: 2,
        does: (device, choice) => {
          const { text, message, jid } = pickText(device, choice, () => true)
          if (message.receipt === 'sending') text.isOpen = true
          text.hiddenOn.add(device)
          device.does(({ deleteMessagesForMe }) => deleteMessagesForMe(jid, [message]))
        },
      },
      'reacts to': {
        often: 3,
        does: (device, choice) => {
          const { message, jid } = pickText(device, choice, () => true)
          device.does(({ toggleReaction }) => toggleReaction(jid, message, choice.pick(['👍', '❤️'])))
        },
      },
      clears: {
        often: 0.8,
        does: (device, { pick }) => {
          const chat = pick(family.chatsOf(device))
          empty(device, chat)
          device.does(({ useSession }) => useSession.getState().clearChat(family.jidOf(device, chat)))
        },
      },
      'removes the chat': {
        often: 0.8,
        does: (device, { pick }) => {
          const chat = pick(family.directChatsOf(device))
          empty(device, chat)
          device.does(({ useSession }) => useSession.getState().removeChatLocal(family.jidOf(device, chat)))
          removed.get(device)!.add(chat)
        },
      },
      'makes a backup': {
        often: 1,
        may: ({ isReady }) => isReady,
        does: async (device) => {
          const shown = family
            .chatsOf(device)
            .flatMap((chat) =>
              family.shown(device, chat).flatMap(({ id, retracted }) => (!retracted && textOf(chat, id)) || []),
            )
          backups.set(device, { file: await inTime(device.does((it) => it.createBackup(BACKUP_PASSWORD))), shown })
        },
      },
      'restores its backup': {
        often: 1,
        // On a slow line others would go on for a while with keys that it no longer has.
        may: (device) =>
          device.isReady &&
          backups.has(device) &&
          family.devices.every((one) => !one.isOpen || one.program.lagMs === 0),
        does: async (device) => {
          const { file, shown } = backups.get(device)!
          // The same is true of what leaves at this moment.
          for (const text of texts) if (isOnItsWay(text)) text.openOn.add(device)
          await inTime(
            device.does(async ({ openBackup, replaceKeysInUse }) =>
              replaceKeysInUse(await openBackup(BACKUP_PASSWORD, file)),
            ),
          )
          await pass(20_000) // the others begin anew with these keys
          takeBack(device, shown)
        },
      },
      'begins on another computer with its backup': {
        often: 0.5,
        may: (device) => device.isReady && backups.has(device),
        does: async (device) => {
          const { file, shown } = backups.get(device)!
          await pass(60_000) // what it wrote has left
          await device.close('killed')
          device.disk = new Disk()
          device.backup = file
          readsSince.set(device, Date.now() - TWO_WEEKS_MS)
          await device.open()
          await pass(20_000) // the file is found, and friends begin anew with the restored keys
          family.letAllRead(device)
          for (const text of texts) {
            const isSaved = shown.includes(text)
            if (!isSaved) text.hiddenOn.delete(device)
            if (!isSaved || text.isDeleted || text.versions.length > 1) text.openOn.add(device)
          }
          takeBack(device, shown)
        },
      },
      'starts and writes': {
        often: 2,
        may: ({ isOpen }) => !isOpen,
        does: async (device, choice) => {
          await device.open()
          write(device, choice)
        },
      },
      'writes and is gone': {
        often: 3,
        does: async (device, choice) => {
          write(device, choice)
          await pass(choice.pick([0, 30, 500, 2000]))
          const how = choice.pick(['closed', 'killed', 'offline'] as const)
          await (how === 'offline' ? device.loses('network') : device.close(how))
        },
      },
    },
    look: askAgain,
    gather: async () => {
      await family.scrollUp()
      for (const [device, chats] of removed)
        for (const chat of chats) if (family.shown(device, chat).length > 0) chats.delete(chat)
      quietMoments++
    },
    faults: () => [
      ...family.devices.flatMap((device) => family.chatsOf(device).flatMap((chat) => faultsOf(device, chat))),
      ...[...new Set(family.devices.flatMap(family.chatsOf))].flatMap(disorder),
    ],
  }
}

lives('each chat holds what was written, once, with its last words', begin)
