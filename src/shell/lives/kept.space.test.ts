import type { ChatMessage } from '@/core/session/chatMessage'
import type { BackupEnvelope } from '@/crypto/backup/backupFile'
import { type TestDevice } from '@/shell/testing/device'
import { GROUPS, moveIn } from '@/shell/testing/family'
import { type Life, lives } from '@/shell/testing/life'
import { pass } from '@/shell/testing/simulation'
import { type Text, Texts } from '@/shell/testing/texts'

/*
 * What was written stays: each chat holds it once, in one order and with its last words, on all devices, and tells who has
 * read it. What was deleted is gone.
 *
 * A step is tried by its name: STORY="anna1 writes dacha 1, anna1 edits dacha 1 2, quiet" npx vitest run src/shell/lives/kept --silent=false
 * What people do with texts stands in `testing/texts.ts`.
 */

const TWO_WEEKS_MS = 14 * 24 * 60 * 60 * 1000

async function begin(): Promise<Life> {
  const family = await moveIn({ anna1: 'desktop', anna2: 'web', boris1: 'phone', boris2: 'desktop', clara1: 'desktop' })
  await family.confirmAll()
  await family.meetInGroups()

  const texts = new Texts(family)
  /** The last backup of each device, and what it showed then. */
  const backups = new Map<TestDevice, { file: BackupEnvelope; shown: Text[] }>()
  /** A new computer shows what it missed in two weeks, and nothing older that it can't open: nobody is asked for that. */
  const readsSince = new Map<TestDevice, number>()

  /**
   * The keys of what was written, edited and deleted since the backup went with the lost computer. Only friends are asked
   * for it again, as long as they have it, and not for what they said in a group.
   */
  const mayMissNews = (device: TestDevice, text: Text) =>
    text.unsureOn.has(device) &&
    (GROUPS.includes(text.chat) ||
      texts.isOwn(device, text) ||
      text.hiddenOn.has(text.by) ||
      (text.changedAt ?? Infinity) < (readsSince.get(device) ?? 0))
  const mayStayClosed = (device: TestDevice, text: Text) => text.by !== device && mayMissNews(device, text)
  const isLostChange = (device: TestDevice, chat: string, { id }: ChatMessage) =>
    /^(ed|rt)/.test(id) && texts.all.some((text) => text.chat === chat && mayMissNews(device, text))

  const isOnItsWay = ({ id, chat, by }: Text) =>
    by.isOpen && family.shown(by, chat).some((message) => message.id === id && message.receipt === 'sending')

  function faultsOf(device: TestDevice, chat: string): string[] {
    const faults: string[] = []
    const list = family.shown(device, chat)
    const shown = list.filter(({ retracted }) => !retracted)
    for (const message of shown) {
      const text = texts.find(chat, message.id)
      if (message.omemoError && isLostChange(device, chat, message)) continue
      if (message.omemoError && !(text && mayStayClosed(device, text)))
        faults.push(`"${message.body}" instead of ${text?.versions[0]}`)
      else if (!text) faults.push(`nobody wrote "${message.body}"`)
      if (message.receipt === 'sending' || message.receipt === 'failed')
        faults.push(`"${message.body}" is ${message.receipt}`)
    }
    for (const text of texts.all) {
      if (text.chat !== chat || text.isUnsure) continue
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
      } else if (own.length !== 1 && !text.unsureOn.has(device)) faults.push(`${own.length} times "${first}"`)
      const words = own[0]?.omemoError ? undefined : own[0]?.body
      const mayBeOld = text.isContested || mayMissNews(device, text)
      if (words !== undefined && !text.versions.slice(mayBeOld ? 0 : -1).includes(words))
        faults.push(`says "${words}", not "${text.versions.at(-1)}"`)
      if (words !== undefined && !mayMissNews(device, text)) {
        const wrong = [...texts.wrongReactions(device, text, own[0]!), ...texts.missingReaders(device, text, own[0]!)]
        faults.push(...wrong.map((fault) => `${first}: ${fault}`))
      }
    }
    const ages = shown.flatMap(({ id }) => texts.find(chat, id)?.age ?? [])
    if (ages.some((age, at) => age < ages[at - 1]!)) faults.push('old after new')
    return faults.map((fault) => `${device.name} in ${chat}: ${fault}`)
  }

  return {
    family,
    steps: {
      ...family.troubles,
      ...texts.steps,
      'makes a backup': {
        often: 1,
        may: ({ isReady }) => isReady,
        does: async (device) => {
          const shown = texts.shownOn(device)
          backups.set(device, { file: await device.makesBackup(), shown })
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
          for (const text of texts.all) if (isOnItsWay(text)) text.unsureOn.add(device)
          await device.restores(file)
          texts.takeBack(device, shown)
        },
      },
      'begins on another computer with its backup': {
        often: 0.5,
        may: (device) => device.isReady && backups.has(device),
        does: async (device) => {
          const { file, shown } = backups.get(device)!
          await pass(60_000) // what it wrote has left
          readsSince.set(device, Date.now() - TWO_WEEKS_MS)
          await device.beginsAnewWith(file)
          family.letAllRead(device)
          for (const text of texts.all) {
            const isSaved = shown.includes(text)
            if (!isSaved) text.hiddenOn.delete(device)
            if (!isSaved || text.isDeleted || text.versions.length > 1) text.unsureOn.add(device)
          }
          texts.takeBack(device, shown)
        },
      },
    },
    look: () => {
      texts.askAgain()
      texts.noteReaders()
    },
    gather: async () => {
      await family.scrollUp()
      texts.closePage()
    },
    faults: () => [
      ...family.devices.flatMap((device) => family.chatsOf(device).flatMap((chat) => faultsOf(device, chat))),
      ...[...new Set(family.devices.flatMap(family.chatsOf))].flatMap((chat) => texts.disorderIn(chat)),
    ],
  }
}

lives('each chat holds what was written, once, with its last words', begin)
