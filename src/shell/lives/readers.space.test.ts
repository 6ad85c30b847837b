import type { ChatMessage } from '@/core/session/chatMessage'
import type { BackupEnvelope } from '@/crypto/backup/backupFile'
import type { TestDevice } from '@/shell/testing/device'
import { GROUPS, moveIn, nameOf } from '@/shell/testing/family'
import { type Choice, type Life, lives, type Step } from '@/shell/testing/life'
import { type Mind, Minds } from '@/shell/testing/minds'
import { inTime, pass, succeeds } from '@/shell/testing/simulation'
import { readWritten, type Written } from '@/shell/testing/writtenKeys'
import { xml } from '@/xmpp/client/createXmppClient'
import type { LeavingFile } from '@/xmpp/sending/sendFile'

/*
 * Whoever may read gets a key, and opens it; nobody else gets one, whatever a thief does who knows a password. What can't
 * leave says why, and leaves after the decision. What a refused device says is marked, and changes nothing.
 *
 * A step is tried by its name: STORY="boris1 writes dacha 1, anna1 confirms boris, quiet" npx vitest run src/shell/lives/readers --silent=false
 * What devices can do stands in `loadParts` of `testing/device.ts`.
 */

/** Knows Boris's password, and uses the very same program. Nobody who compares fingerprints finds his. */
const THIEF = 'boris0'

interface Text {
  id: string
  chat: string
  by: TestDevice
  words: string
  /** Who got a key. None until it has left. */
  keys?: ReadonlySet<number>
  /** Devices that trusted its writer then. */
  trustedBy: Set<TestDevice>
  isChanged?: true
  /** Devices that took the thief for its writer, who changed it. */
  forgedFor?: Set<TestDevice>
  /** Devices that have begun anew with a backup, which may lack its key, and hadn't greeted its writer since. */
  lostFor: Set<TestDevice>
  /** Devices that refused its writer while it was on its way to them, and may take it either way. */
  refusedOnItsWay: Set<TestDevice>
}

async function begin(): Promise<Life> {
  const family = await moveIn({ anna1: 'desktop', anna2: 'web', boris1: 'phone', boris2: 'web', clara1: 'desktop' })
  const minds = new Minds(family)
  const { idOf, knows, trusts } = minds
  const backups = new Map<TestDevice, { file: BackupEnvelope; mind: Mind }>()
  let texts: Text[] = []
  const wrongs: string[] = []
  /** Devices that go on writing for lost keys: after a restored backup, only those that count hear of the new ones. */
  const ungreeted = new Map<TestDevice, TestDevice[]>()

  const isThief = ({ name }: TestDevice) => name === THIEF
  const isOwn = (device: TestDevice, other: TestDevice) => device.person === other.person
  /** Every encrypted message, before it leaves. */
  function judge(device: TestDevice, written: Written): void {
    minds.meet()
    const { id, to, kind, keys } = written
    const text = texts.find((one) => one.id === id)
    const wrong = text && (minds.readersOf(text) ?? []).filter((reader) => !keys.has(idOf(reader)))
    const faults = [
      ...(wrong ?? []).map((reader) => `no key for ${reader.name}`),
      ...(isThief(device) ? [] : minds.wrongKeys(device, written, text !== undefined)),
    ]
    wrongs.push(...faults.map((why) => `${device.name}'s ${text?.words ?? kind ?? id} to ${to.split('@')[0]}: ${why}`))
    if (!text) return
    text.keys = new Set(keys.keys())
    text.trustedBy = new Set(family.devices.filter((other) => trusts(other, device)))
    for (const [other, writers] of ungreeted) if (writers.includes(device)) text.lostFor.add(other)
  }

  function watch(device: TestDevice): void {
    device.onWritten = (stanza) => {
      const written = readWritten(stanza)
      if (written) judge(device, written)
    }
  }

  /** How a device shows what has left. */
  function misread(text: Text, reader: TestDevice): string[] {
    const { by, chat, id, words, trustedBy, lostFor, forgedFor, refusedOnItsWay } = text
    const thief = family.devices.find(isThief)
    if (reader === by || !text.keys || text.isChanged || !family.isIn(reader, chat)) return []
    if (forgedFor && (forgedFor.has(reader) || trusts(reader, thief!))) return []
    const shown = family.shown(reader, chat).find((message) => message.id === id)
    const isOpen = shown && !shown.omemoError && shown.body === words
    const what = `${reader.name}: ${by.name}'s ${words} is`
    const isRefused = minds.of(reader).refused.has(idOf(by))
    // With an older backup a device forgets that it ever trusted that one, but not that it refused it.
    const counts = isRefused ? trustedBy.has(reader) && knows(reader, by) : trusts(reader, by)
    if (!isOpen) return counts && text.keys.has(idOf(reader)) && !lostFor.has(reader) ? [`${what} closed`] : []
    const isMarked = reader.does(({ isRefusedWriting }) =>
      isRefusedWriting(shown.authenticatedSender ?? '', shown.senderDevice, shown.ts),
    )
    // A backup can hold it open from when that one was refused, which a later confirmation has cleared.
    if (!counts && !isRefused) return trustedBy.has(reader) ? [] : [`${what} open, though that device is new`]
    if (refusedOnItsWay.has(reader)) return []
    return counts === isMarked ? [`${what} ${isMarked ? '' : 'not '}marked as a refused device’s`] : []
  }

  function refuse(device: TestDevice, other: TestDevice): void {
    for (const { id, by, chat, refusedOnItsWay } of texts)
      if (by === other && !family.shown(device, chat).some((message) => message.id === id)) refusedOnItsWay.add(device)
    minds.refuse(device, other)
  }

  const othersOf = ({ person }: TestDevice) => family.people.filter((other) => other !== person)
  const pickDevice = ({ pick }: Choice, which: (device: TestDevice) => boolean) =>
    pick(family.devices.filter((other) => idOf(other) > 0 && which(other)))

  function pickText(device: TestDevice, { pick }: Choice, by: (writer: TestDevice) => boolean) {
    const left = texts.filter((text) => text.keys && !text.isChanged && by(text.by)).slice(-8)
    const text = pick(left, ({ words }) => words)
    const message = family.shown(device, text.chat).find(({ id }) => id === text.id)
    return { text, message, jid: family.jidOf(device, text.chat) }
  }

  family.devices.forEach(watch)
  await pass(10_000)
  minds.meet()
  await family.meetInGroups()
  family.devices.forEach((device) => minds.allowAll(device))
  const change = (does: (device: TestDevice, chat: string, message: ChatMessage) => unknown): Step => ({
    often: 3,
    does: (device, choice) => {
      const { text, message } = pickText(device, choice, (writer) => writer === device)
      text.isChanged = true
      return message && does(device, text.chat, message)
    },
  })

  const steps: Record<string, Step> = {
    writes: {
      often: 40,
      does: (device, { pick, number }) => {
        const chat = pick(family.chatsOf(device))
        const words = `№${number()}`
        const text: Text = {
          id: '',
          chat,
          by: device,
          words,
          trustedBy: new Set(),
          lostFor: new Set(),
          refusedOnItsWay: new Set(),
        }
        texts.push(text)
        text.id = family.write(device, chat, words)
      },
    },
    edits: change((device, chat, { id, body }) =>
      device.does(({ correctMessage }) => correctMessage(family.jidOf(device, chat), id, `${body}!`)),
    ),
    'takes back': change(family.deleteForAll),
    'reacts to': {
      often: 5,
      does: (device, choice) => {
        const { message, jid } = pickText(device, choice, () => true)
        if (message) device.does(({ toggleReaction }) => toggleReaction(jid, message, '👍'))
      },
    },
    'sends a photo': {
      often: 4,
      does: (device, { pick }) => {
        const to = family.jidOf(device, pick(family.chatsOf(device)))
        const photo = new Blob(['photo'], { type: 'image/png' }) as LeavingFile
        device.does(({ sendFileMessage }) => void sendFileMessage(to, photo, 'a.png').catch(() => {})) // it may wait
      },
    },
    signals: {
      often: 6,
      does: async (device, { pick }) => {
        const to = family.jidOf(device, pick(family.directChatsOf(device)))
        const kind = pick(['call', 'geo'] as const)
        const child =
          kind === 'call'
            ? xml('propose', { xmlns: 'urn:xmpp:jingle-message:0', id: 'a' })
            : xml('geo-pos', { xmlns: 'urn:tremzor:geo:0', session: 'a' })
        const sealing = device.does(({ sealControl }) => sealControl(kind, to, 'chat', child))
        const sealed = await inTime(sealing).catch(() => undefined)
        const signal = xml('message', { to, type: 'chat' }, ...(sealed ?? []))
        if (sealed)
          await device.does(({ getXmpp }) =>
            getXmpp()
              ?.send(signal)
              .catch(() => {}),
          ) // the line may be gone
      },
    },
    /** Somebody's whole list. What these devices wrote before counts, too. */
    confirms: {
      often: 25,
      does: (device, { pick }) => {
        const person = pick(family.people, nameOf)
        return minds.confirm(device, person, (other) => {
          if (isThief(other)) return false
          for (const text of texts) if (text.by === other) text.trustedBy.add(device)
          return true
        })
      },
    },
    refuses: {
      often: 8,
      may: ({ isOpen, disk }) => isOpen && !disk.local.isFull, // otherwise it holds until the next start, and the user reads so
      does: (device, choice) =>
        refuse(
          device,
          pickDevice(choice, (one) => !isOwn(device, one) && !minds.of(device).refused.has(idOf(one))),
        ),
    },
    removes: {
      often: 2,
      may: ({ isReady }) => isReady,
      does: async (device, choice) => {
        const other = pickDevice(choice, (one) => one !== device && isOwn(device, one))
        const removal = device.does(({ removeOwnDeviceFromList }) => removeOwnDeviceFromList(idOf(other)))
        if (await succeeds(removal)) refuse(device, other)
      },
    },
    allows: {
      often: 8,
      does: (device, { pick }) => minds.allow(device, pick(GROUPS), pick(othersOf(device), nameOf)),
    },
    'shuts out': {
      often: 3,
      does: (device, { pick }) => minds.shutOut(device, pick(GROUPS), pick(othersOf(device), nameOf)),
    },
    'is backed up': {
      often: 2,
      does: async (device) => {
        const file = await device.makesBackup()
        backups.set(device, { file, mind: structuredClone(minds.of(device)) })
      },
    },
    'begins anew with its backup': {
      often: 2,
      may: (device) => device.isReady && backups.has(device),
      does: async (device) => {
        const { file, mind } = backups.get(device)!
        const { refused } = minds.of(device)
        const confirmed = new Set([...mind.confirmed].filter((id) => !refused.has(id)))
        // What was refused since is still refused. Who may read in groups, the user says anew.
        minds.set(device, { ...structuredClone(mind), confirmed, refused, allowed: new Map() })
        for (const { lostFor } of texts) lostFor.add(device)
        texts = texts.filter(({ by, keys }) => by !== device || keys) // what waited lay there
        await device.beginsAnewWith(file)
        ungreeted.set(
          device,
          family.devices.filter((other) => !trusts(device, other)),
        )
      },
    },
    'is new': {
      often: 2,
      who: 'all',
      does: async (_, { pick }) => {
        const isHere = (name: string) => family.devices.some((device) => device.name === name)
        const device = family.add(
          pick([THIEF, THIEF, 'anna3', 'boris3', 'clara2'].filter((name) => !isHere(name))),
          'web',
        )
        watch(device)
        await device.open()
        await pass(20_000)
      },
    },
    /** The archive lists the ids of what the other devices wrote. */
    forges: {
      often: 5,
      may: (device) => device.isReady && isThief(device),
      does: (device, choice) => {
        const { text, jid } = pickText(device, choice, (writer) => writer !== device && isOwn(device, writer))
        text.forgedFor = new Set([...(text.forgedFor ?? []), ...family.devices.filter((one) => trusts(one, device))])
        device.does(({ getTextOutbox }) =>
          getTextOutbox().change(jid, { kind: 'edit', targetId: text.id, body: 'forged' }, Date.now()),
        )
      },
    },
    /** Leaves only his device on the account's list. The others put themselves there again. */
    'wipes the list': {
      often: 3,
      may: (device) => device.isReady && isThief(device),
      does: (device) =>
        inTime(
          device.does(({ publishKeyNode, getXmpp, DEVICE_LIST_NODE, deviceListElement }) =>
            publishKeyNode(getXmpp()!, DEVICE_LIST_NODE, deviceListElement([idOf(device)])),
          ),
        ),
    },
  }

  return {
    family,
    steps: { ...family.troubles, ...steps },
    look: () => minds.meet(),
    gather: () => {
      for (const [device, writers] of ungreeted)
        ungreeted.set(
          device,
          writers.filter((other) => !trusts(device, other)), // by now the others have been greeted
        )
      return family.scrollUp()
    },
    faults: () => [
      ...wrongs,
      ...texts.filter(({ keys }) => !keys).flatMap((text) => minds.unsent(text)),
      ...texts.slice(-40).flatMap((text) => family.devices.flatMap((reader) => misread(text, reader))),
    ],
  }
}

lives('whoever may read gets a key and opens it, and nobody else does', begin, 5)
