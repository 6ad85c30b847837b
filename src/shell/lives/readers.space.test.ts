import type { ChatMessage } from '@/core/session/chatMessage'
import type { BackupEnvelope } from '@/crypto/backup/backupFile'
import { BACKUP_PASSWORD, type Parts, type TestDevice } from '@/shell/testing/device'
import { Disk } from '@/shell/testing/disk'
import { GROUPS, moveIn } from '@/shell/testing/family'
import { type Choice, type Life, lives, type Step } from '@/shell/testing/life'
import { inTime, pass } from '@/shell/testing/simulation'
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

/** What the user of a device has decided there, by device ids. */
interface Mind {
  /** Those that count until refused: each person's when this device first saw him, and all that were ever confirmed. */
  known: Map<string, Set<number>>
  confirmed: Set<number>
  refused: Set<number>
  /** People of whom he ever confirmed a device: of theirs, no other counts any more. */
  strict: Set<string>
  /** Who may read him, by group. */
  allowed: Map<string, Set<string>>
  /** Devices that go on writing for lost keys: after a restored backup, only those that count hear of the new ones. */
  ungreeted: Set<number>
}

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
}

const newMind = (): Mind => ({
  known: new Map(),
  confirmed: new Set(),
  refused: new Set(),
  strict: new Set(),
  allowed: new Map(),
  ungreeted: new Set(),
})

async function begin(): Promise<Life> {
  const family = await moveIn({ anna1: 'desktop', anna2: 'web', boris1: 'phone', boris2: 'web', clara1: 'desktop' })
  const minds = new Map<TestDevice, Mind>()
  const ids = new Map<TestDevice, number>()
  const backups = new Map<TestDevice, { file: BackupEnvelope; mind: Mind }>()
  let texts: Text[] = []
  const wrongs: string[] = []

  const mindOf = (device: TestDevice) => minds.get(device)!
  const idOf = (device: TestDevice) => ids.get(device) ?? 0
  const isThief = ({ name }: TestDevice) => name === THIEF
  const isOwn = (device: TestDevice, other: TestDevice) => device.person === other.person
  const ownerOf = (id: number) => family.devices.find((device) => idOf(device) === id)
  const listed = (device: TestDevice, jid: string) => {
    const known = device.does(({ knownDeviceIds }) => knownDeviceIds(jid))
    return family.devices.filter((other) => other.person.jid === jid && known.includes(idOf(other)))
  }

  const knows = (device: TestDevice, other: TestDevice) =>
    device === other || mindOf(device).known.get(other.person.jid)?.has(idOf(other)) === true

  /** Whether a device may get keys from that one, and is believed there. */
  const trusts = (device: TestDevice, other: TestDevice) =>
    knows(device, other) && !mindOf(device).refused.has(idOf(other))

  /** Whom a text must reach; none while its writer has to decide something first. */
  function readersOf({ by, chat }: Text): TestDevice[] | undefined {
    const { refused, confirmed, allowed } = mindOf(by)
    const own = listed(by, by.person.jid).filter((other) => other !== by && trusts(by, other))
    const isGroup = GROUPS.includes(chat)
    const people = isGroup ? [...(allowed.get(chat) ?? [])] : [family.jidOf(by, chat)]
    const theirs = people.flatMap((jid) => listed(by, jid)).filter((other) => !refused.has(idOf(other)))
    const readers = isGroup ? theirs.filter((other) => trusts(by, other)) : theirs
    const mustAsk = !isGroup && theirs.some((other) => !confirmed.has(idOf(other)))
    return readers.length === 0 || mustAsk ? undefined : [...own, ...readers]
  }

  /** Every encrypted message, before it leaves. */
  function judge(device: TestDevice, { id, to, isGroup, kind, keys }: Written): void {
    meet()
    const text = texts.find((one) => one.id === id)
    const what = `${device.name}'s ${text?.words ?? kind ?? id} to ${to.split('@')[0]}`
    if (text) {
      for (const reader of readersOf(text) ?? [])
        if (!keys.has(idOf(reader))) wrongs.push(`${what}: no key for ${reader.name}`)
      text.keys = new Set(keys.keys())
      text.trustedBy = new Set(family.devices.filter((other) => trusts(other, device)))
      for (const other of family.devices) if (mindOf(other).ungreeted.has(idOf(device))) text.lostFor.add(other)
    }
    // What takes words back goes to all who may have them, and a request for a lost text holds no secret.
    if (isThief(device) || id.startsWith('rt') || id.startsWith('omrec')) return
    const { confirmed, strict, allowed } = mindOf(device)
    const isAnswer = kind === 'call' && to.includes('/') // for whichever device calls
    for (const [rid, jid] of keys) {
      const reader = ownerOf(rid)
      const wrong = (why: string) => wrongs.push(`${what}: a key for ${reader?.name ?? rid}, ${why}`)
      if (!reader) wrong('whom nobody knows')
      else if (reader !== device) {
        const { person } = reader
        if (jid && jid !== person.jid) wrong(`under the name ${jid}`)
        if (!trusts(device, reader)) wrong('which is new or refused')
        if (isOwn(device, reader)) continue
        const group = GROUPS.find((chat) => family.jidOf(device, chat) === to)
        if (group && !allowed.get(group)?.has(person.jid)) wrong('who isn’t allowed')
        if (!isGroup && !isAnswer && (text || strict.has(person.jid)) && !confirmed.has(rid))
          wrong('which isn’t confirmed')
      }
    }
  }

  /** The first list that a device sees of somebody counts as his devices. */
  function meet(): void {
    for (const device of family.devices.filter(({ isOpen }) => isOpen)) {
      const id = device.does(({ omemo }) => omemo.deviceId)
      if (id) ids.set(device, id)
      for (const { jid } of family.people) {
        const roster = device.does(({ deviceRoster }) => deviceRoster(jid))
        const { known } = mindOf(device)
        if (roster && !known.has(jid)) known.set(jid, new Set([...roster].map(Number)))
      }
    }
  }

  function watch(device: TestDevice): void {
    minds.set(device, newMind())
    device.onWritten = (stanza) => {
      const written = readWritten(stanza)
      if (written) judge(device, written)
    }
  }

  function unsent(text: Text): string[] {
    const { by, words, id } = text
    if (text.keys) return []
    const phase = by.does(({ useTextOutbox }) => useTextOutbox.getState().phase[id]) ?? 'nowhere'
    if (readersOf(text)) return [`${by.name}'s ${words} should have left, and is ${phase}`]
    const reasons = GROUPS.includes(text.chat) ? ['reader'] : ['trust', 'reader']
    return reasons.includes(phase) ? [] : [`${by.name}'s ${words} can't leave, and is ${phase}`]
  }

  /** How a device shows what has left. */
  function misread(text: Text, reader: TestDevice): string[] {
    const { by, chat, id, words, trustedBy, lostFor, forgedFor } = text
    const thief = family.devices.find(isThief)
    if (reader === by || !text.keys || text.isChanged || !family.isIn(reader, chat)) return []
    if (forgedFor && (forgedFor.has(reader) || trusts(reader, thief!))) return []
    const shown = family.shown(reader, chat).find((message) => message.id === id)
    const isOpen = shown && !shown.omemoError && shown.body === words
    const what = `${reader.name}: ${by.name}'s ${words} is`
    const isRefused = mindOf(reader).refused.has(idOf(by))
    // With an older backup a device forgets that it ever trusted that one, but not that it refused it.
    const counts = isRefused ? trustedBy.has(reader) && knows(reader, by) : trusts(reader, by)
    if (!isOpen) return counts && text.keys.has(idOf(reader)) && !lostFor.has(reader) ? [`${what} closed`] : []
    const isMarked = reader.does(({ isRefusedWriting }) =>
      isRefusedWriting(shown.authenticatedSender ?? '', shown.senderDevice, shown.ts),
    )
    // A backup can hold it open from when that one was refused, which a later confirmation has cleared.
    if (!counts && !isRefused) return trustedBy.has(reader) ? [] : [`${what} open, though that device is new`]
    return counts === isMarked ? [`${what} ${isMarked ? '' : 'not '}marked as a refused device’s`] : []
  }

  const pickDevice = ({ pick }: Choice, which: (device: TestDevice) => boolean) =>
    pick(family.devices.filter((other) => idOf(other) > 0 && which(other)))

  function pickText(device: TestDevice, { pick }: Choice, by: (writer: TestDevice) => boolean) {
    const left = texts.filter((text) => text.keys && !text.isChanged && by(text.by)).slice(-8)
    const text = pick(left.map((one) => ({ ...one, text: one, toString: () => one.words }))).text
    const message = family.shown(device, text.chat).find(({ id }) => id === text.id)
    return { text, message, jid: family.jidOf(device, text.chat) }
  }

  function refuse(device: TestDevice, other: TestDevice): void {
    mindOf(device).refused.add(idOf(other))
    mindOf(device).confirmed.delete(idOf(other))
    device.does(({ refuseDevices }) => refuseDevices(other.person.jid, [idOf(other)]))
  }

  family.devices.forEach(watch)
  await pass(10_000)
  meet()
  await family.meetInGroups()
  for (const device of family.devices) {
    const others = family.people.filter((person) => person !== device.person).map(({ jid }) => jid)
    for (const chat of GROUPS) mindOf(device).allowed.set(chat, new Set(others))
  }

  const change = (does: (jid: string, message: ChatMessage, program: Parts) => void): Step => ({
    often: 3,
    does: (device, choice) => {
      const { text, message, jid } = pickText(device, choice, (writer) => writer === device)
      text.isChanged = true
      if (message) device.does((program) => does(jid, message, program))
    },
  })

  const steps: Record<string, Step> = {
    writes: {
      often: 40,
      does: (device, { pick, number }) => {
        const chat = pick(family.chatsOf(device))
        const words = `№${number()}`
        const text: Text = { id: '', chat, by: device, words, trustedBy: new Set(), lostFor: new Set() }
        texts.push(text)
        text.id = family.write(device, chat, words)
      },
    },
    edits: change((jid, message, { correctMessage }) => correctMessage(jid, message.id, `${message.body}!`)),
    'takes back': change((jid, message, { retractMessages }) => retractMessages(jid, [message])),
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
      does: async (device, { pick }) => {
        const { jid } = pick(family.people.map((person) => ({ ...person, toString: () => person.name.split('-')[0]! })))
        const { known, confirmed, refused, strict } = mindOf(device)
        const isHis = jid === device.person.jid
        const rows = await inTime(
          device.does(async (it) => (isHis ? (await it.listOwnDevices()).others : await it.listContactDevices(jid))),
        )
        for (const { deviceId, fingerprint, active } of rows) {
          const other = ownerOf(deviceId)
          if (!active || !other || isThief(other) || confirmed.has(deviceId)) continue
          confirmed.add(deviceId)
          known.get(jid)?.add(deviceId)
          refused.delete(deviceId)
          if (!isHis) strict.add(jid)
          for (const text of texts) if (text.by === other) text.trustedBy.add(device)
          device.does(({ setContactDeviceTrust, setDeviceTrust, announce }) => {
            if (!isHis) return setContactDeviceTrust(jid, deviceId, 'verified', fingerprint)
            setDeviceTrust(jid, deviceId, 'verified', { expectedFingerprint: fingerprint })
            announce('tremzor-own-device-verified')
          })
        }
      },
    },
    refuses: {
      often: 8,
      may: ({ isOpen, disk }) => isOpen && !disk.local.isFull, // otherwise it holds until the next start, and the user reads so
      does: (device, choice) =>
        refuse(
          device,
          pickDevice(choice, (one) => !isOwn(device, one) && !mindOf(device).refused.has(idOf(one))),
        ),
    },
    removes: {
      often: 2,
      may: ({ isReady }) => isReady,
      does: async (device, choice) => {
        const other = pickDevice(choice, (one) => one !== device && isOwn(device, one))
        const removal = device.does(({ removeOwnDeviceFromList }) => removeOwnDeviceFromList(idOf(other)))
        const isRemoved = removal.then(
          () => true,
          () => false, // on a slow line he reads that it failed
        )
        if (await inTime(isRemoved)) refuse(device, other)
      },
    },
    allows: {
      often: 8,
      does: (device, { pick }) => {
        const [chat, jid] = [pick(GROUPS), family.jidOf(device, pick(family.directChatsOf(device)))]
        const { allowed } = mindOf(device)
        allowed.set(chat, new Set(allowed.get(chat)).add(jid))
        device.does(({ addRoomRecipient }) => addRoomRecipient(device.person.jid, family.jidOf(device, chat), jid))
      },
    },
    'shuts out': {
      often: 3,
      does: (device, { pick }) => {
        const [chat, jid] = [pick(GROUPS), family.jidOf(device, pick(family.directChatsOf(device)))]
        mindOf(device).allowed.get(chat)?.delete(jid)
        device.does(({ refuseInRoom }) => refuseInRoom(device.person.jid, family.jidOf(device, chat), [jid]))
      },
    },
    'is backed up': {
      often: 2,
      does: async (device) => {
        const file = await inTime(device.does(({ createBackup }) => createBackup(BACKUP_PASSWORD)))
        backups.set(device, { file, mind: structuredClone(mindOf(device)) })
      },
    },
    'begins anew with its backup': {
      often: 2,
      may: (device) => device.isReady && backups.has(device),
      does: async (device) => {
        const { file, mind } = backups.get(device)!
        const { refused } = mindOf(device)
        await device.close('killed')
        const confirmed = new Set([...mind.confirmed].filter((id) => !refused.has(id)))
        // What was refused since is still refused. Who may read in groups, the user says anew.
        minds.set(device, { ...structuredClone(mind), confirmed, refused, allowed: new Map() })
        for (const { lostFor } of texts) lostFor.add(device)
        texts = texts.filter(({ by, keys }) => by !== device || keys) // what waited lay there
        Object.assign(device, { disk: new Disk(), backup: file })
        await device.open()
        await pass(20_000)
        mindOf(device).ungreeted = new Set(family.devices.filter((other) => !trusts(device, other)).map(idOf))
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
    look: meet,
    gather: () => {
      for (const device of family.devices)
        for (const other of family.devices) if (trusts(device, other)) mindOf(device).ungreeted.delete(idOf(other)) // by now it has greeted him
      return family.scrollUp()
    },
    faults: () => [
      ...wrongs,
      ...texts.flatMap(unsent),
      ...texts.slice(-40).flatMap((text) => family.devices.flatMap((reader) => misread(text, reader))),
    ],
  }
}

lives('whoever may read gets a key and opens it, and nobody else does', begin, 5)
