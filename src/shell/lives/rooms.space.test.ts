import type { ChatMessage } from '@/core/session/chatMessage'
import type { Contact } from '@/core/session/contact'
import type { BackupEnvelope } from '@/crypto/backup/backupFile'
import { type TestDevice } from '@/shell/testing/device'
import { GROUPS, moveIn } from '@/shell/testing/family'
import { type Choice, type Life, lives } from '@/shell/testing/life'
import { disorder } from '@/shell/testing/order'
import { leftAt, pass, succeeds } from '@/shell/testing/simulation'
import { readWritten } from '@/shell/testing/writtenKeys'
import type { Person } from '@/xmpp/testing/people'

/*
 * Groups that people found, enter, leave, enter again, name and silence. Whoever is in one is in it on all of his devices,
 * under the same name and with the same people, and reads whatever he got a key for, once and in one order. Whoever left
 * hears nothing more of it.
 *
 * A step is tried by its name: STORY="boris1 enters dacha, anna1 writes dacha 1, quiet" npx vitest run src/shell/lives/rooms --silent=false
 * What devices can do stands in `loadParts` of `testing/device.ts`.
 */

interface Text {
  id: string
  room: string
  by: TestDevice
  /** What it said first, and what it says now. */
  versions: string[]
  /** How many quiet moments were before it left. */
  age: number
  /** Who got a key each time that it left. None until then. */
  keys?: ReadonlySet<number>
  isDeleted?: true
  /** Its writer dropped it on its way. */
  isUnsure?: true
  /** Devices that restored a backup around then: it may be closed there, or say what it said before. */
  unsureOn: Set<TestDevice>
}

/** What a device's user decided there about a group. */
interface Taste {
  name?: string
  isMuted?: boolean
}

async function begin(): Promise<Life> {
  const family = await moveIn({ anna1: 'desktop', anna2: 'web', boris1: 'phone', boris2: 'web', clara1: 'desktop' })
  await family.confirmAll()

  const texts: Text[] = []
  let quietMoments = 0
  const wrongs: string[] = []
  /** Who wants to be where. Where a step was cut short, nobody knows. */
  const members = new Map(GROUPS.map((room) => [room, new Set<Person>()]))
  const unsure = new Map(GROUPS.map((room) => [room, new Set<Person>()]))
  const byDevice = <T>(make: () => T) => new Map(family.devices.map((device) => [device, make()]))
  const tastes = byDevice(() => new Map(GROUPS.map((room): [string, Taste] => [room, {}])))
  /** Since when a device is in a group, without a pause. */
  const insideSince = byDevice(() => new Map<string, number>())
  /** Groups that were deleted on a device. */
  const deleted = byDevice(() => new Set<string>())
  /** Left groups, and the connections over which a device may still be in them. */
  const lastOver = byDevice(() => new Map<string, object | null>())
  /** What was seen on each device, and what the person's other devices hear of. */
  const seen = byDevice(() => new Set<string>())
  const told = new Map(family.people.map((person) => [person, new Set<string>()]))
  const open = new Map<TestDevice, string>()
  /** Devices whose person has written on another one since. Where they heard of that, nobody reads there. */
  const left = new Set<TestDevice>()
  const perhapsSeen = byDevice(() => new Set<string>())
  /** The last backup of each device, and the groups that it has texts of. */
  const backups = new Map<TestDevice, { file: BackupEnvelope; rooms: string[] }>()

  const [, run] = family.people[0]!.name.split('-')
  const titleOf = (room: string) => `${room[0]!.toUpperCase()}${room.slice(1)} ${run}`
  const jidOf = (room: string) => family.jidOf(family.devices[0]!, room)
  const contactIn = (device: TestDevice, room: string): Contact | undefined =>
    device.does(({ useSession }) => useSession.getState().contacts.find(({ jid }) => jid === jidOf(room)))
  const isInside = (device: TestDevice, room: string) => contactIn(device, room)?.mucJoined === true
  const textOf = (room: string, id: string) => texts.find((text) => text.room === room && text.id === id)
  const tasteOf = (device: TestDevice, room: string) => tastes.get(device)!.get(room)!
  family.chatsOf = (device) => GROUPS.filter((room) => contactIn(device, room))

  function notified(device: TestDevice, jid: string, title: string): void {
    const room = GROUPS.find((one) => jidOf(one) === jid)
    if (!room) return
    const { isMuted, name = titleOf(room) } = tasteOf(device, room)
    const what = `${device.name} was told of ${room}`
    if (isMuted) wrongs.push(`${what}, which is silent`)
    // Without a connection he is in none, and is still told of what came a moment before it broke.
    if (device.isReady && !isInside(device, room))
      wrongs.push(`${what}, where he isn’t (${contactIn(device, room)?.mucAbsence})`)
    if (title !== name) wrongs.push(`${what} as "${title}"`)
  }

  for (const device of family.devices) {
    device.onWritten = (stanza) => {
      const written = readWritten(stanza)
      const text = written?.isGroup && texts.find(({ id }) => id === written.id)
      if (!text) return
      const { keys } = written
      if (!text.keys) text.age = quietMoments // it may have waited for somebody who reads
      text.keys = new Set([...(text.keys ?? keys.keys())].filter((key) => keys.has(key)))
    }
    device.onStarted = () => {
      device.does(({ useSession }) => useSession.subscribe(() => see(device)))
      const { tremzorchat } = window as { tremzorchat?: object }
      const notifyShow = ({ peerJid = '', title }: { title: string; peerJid?: string }) => {
        notified(device, peerJid, title)
        return Promise.resolve({ ok: true })
      }
      if (tremzorchat) Object.assign(tremzorchat, { notifyShow })
    }
    device.program.run(device.onStarted)
  }

  /** He presses "Разрешить всем" wherever he is asked. */
  function letAllRead(device: TestDevice, room: string): void {
    const me = device.person.jid
    device.does(({ useSession, roomPeople, saveRoomRecipients }) => {
      const known = roomPeople(me, jidOf(room))
      const people = new Set([...useSession.getState().getMucMemberBareJids(jidOf(room)), ...known.keys()])
      if ([...people].some((jid) => known.get(jid) !== 'allowed')) saveRoomRecipients(me, jidOf(room), [...people])
    })
  }

  function look(): void {
    for (const device of family.devices) {
      if (!device.isOpen) {
        open.delete(device)
        continue
      }
      const since = insideSince.get(device)!
      for (const room of GROUPS.filter((one) => isInside(device, one))) {
        if (!since.has(room)) since.set(room, Date.now())
        letAllRead(device, room)
      }
      see(device)
    }
  }

  /** Whoever sits before an open group sees what comes. */
  function see(device: TestDevice): void {
    const room = open.get(device)
    if (!room || !device.program.isWatched) return
    for (const { id, mine, retracted, omemoError } of family.shown(device, room)) {
      if (mine || retracted) continue
      if (left.has(device)) {
        perhapsSeen.get(device)!.add(id)
        continue
      }
      seen.get(device)!.add(id)
      // Of a closed text nobody is told: the other device may have its key. Of what he reads in a group that he has left,
      // they hear once he is in it again and looks there, or has a new connection.
      if (!omemoError && members.get(room)!.has(device.person)) told.get(device.person)!.add(id)
    }
  }

  async function openChat(device: TestDevice, room: string): Promise<void> {
    open.delete(device) // he only passes by the one before
    left.delete(device)
    device.program.comesToFront(true)
    device.does(({ useSession }) => useSession.getState().setActive(jidOf(room)))
    open.set(device, room)
    await pass(1000)
    look()
  }

  function write(device: TestDevice, room: string, number: number): void {
    const words = `Привет №${number}.`
    const text: Text = { id: '', room, by: device, versions: [words], age: quietMoments, unsureOn: new Set() }
    texts.push(text)
    for (const own of family.devicesOf(device.person)) if (own !== device) left.add(own)
    text.id = family.write(device, room, words)
  }

  /** One of his newest that left, in a group where he is. */
  function pickOwn(device: TestDevice, { pick }: Choice) {
    const room = pick(family.chatsOf(device).filter((one) => isInside(device, one)))
    const found = family.shown(device, room).flatMap((message) => {
      const text = textOf(room, message.id)
      const isThere = message.mine && !message.omemoError && !message.retracted && message.receipt !== 'sending'
      return isThere && text?.keys && !text.isDeleted && !text.isUnsure ? [{ text, message, jid: jidOf(room) }] : []
    })
    return pick(found.slice(-6), ({ text }) => /\d+/.exec(text.versions[0]!)![0])
  }

  const enter = (device: TestDevice, room: string) => device.does(({ createMucRoom }) => createMucRoom(titleOf(room)))

  /** From now on he may be there on all of his devices. */
  function noteWay({ person }: TestDevice, room: string): void {
    for (const own of family.devicesOf(person)) {
      deleted.get(own)!.delete(room)
      lastOver.get(own)!.delete(room)
    }
  }
  function noteEntered(device: TestDevice, room: string): void {
    members.get(room)!.add(device.person)
    unsure.get(room)!.delete(device.person)
    noteWay(device, room)
  }
  function noteLeft(device: TestDevice, room: string): void {
    members.get(room)!.delete(device.person)
    unsure.get(room)!.delete(device.person)
    for (const own of family.devicesOf(device.person)) {
      insideSince.get(own)!.delete(room)
      lastOver.get(own)!.set(room, own.isOpen ? own.does(({ getXmpp }) => getXmpp()) : null)
    }
    deleted.get(device)!.add(room)
    if (open.get(device) === room) open.delete(device)
  }

  function faultsOf(device: TestDevice, room: string): string[] {
    const { person } = device
    const faults: string[] = []
    const contact = contactIn(device, room)
    const isIn = contact?.mucJoined === true
    if (unsure.get(room)!.has(person)) {
      if (family.devicesOf(person).some((own) => isInside(own, room) !== isIn))
        faults.push(`is ${isIn ? '' : 'not '}in it, unlike his other device`)
    } else if (members.get(room)!.has(person) && !isIn)
      faults.push(contact ? `he isn’t in it (${contact.mucAbsence})` : 'is not in the list')
    // Killed within a minute, it may have forgotten that, and offers the way in.
    if (contact && deleted.get(device)!.has(room) && !contact.mucAbsence) faults.push('is back in the list')
    const last = lastOver.get(device)!
    if (isIn && last.has(room) && last.get(room) !== device.does(({ getXmpp }) => getXmpp()))
      faults.push('he is in it again')
    if (contact) {
      const { name, isMuted = false } = tasteOf(device, room)
      const prefs = device.does(({ useChatPrefs }) => useChatPrefs.getState())
      const title = device.does(() => prefs.displayName(contact, person.jid))
      if (title !== (name ?? titleOf(room)) && (name || isIn))
        faults.push(`is called "${title}", not "${name ?? titleOf(room)}"`)
      if (device.does(() => prefs.isMuted(jidOf(room))) !== isMuted) faults.push(`is ${isMuted ? 'not ' : ''}silent`)
    }
    if (isIn) {
      const there = new Set(Object.values(contact.mucOccupantJids ?? {}))
      const inside = family.people.filter((one) => family.devicesOf(one).some((own) => isInside(own, room)))
      const missing = inside.filter(({ jid }) => !there.has(jid))
      // The server may go on counting somebody whose other device started anew within a minute after he left.
      const strangers = [...there].filter((jid) => !family.people.some((one) => one.jid === jid))
      if (missing.length > 0) faults.push(`doesn’t show ${missing.map(({ name }) => name).join(' ')}`)
      if (strangers.length > 0) faults.push(`shows ${strangers.join(' ')}`)
      const list = family.shown(device, room)
      faults.push(...misread(device, room, list), ...miscounted(device, room, list, contact))
    }
    return faults.map((fault) => `${device.name} in ${room}: ${fault}`)
  }

  function misread(device: TestDevice, room: string, list: readonly ChatMessage[]): string[] {
    const faults: string[] = []
    const id = device.does(({ omemo }) => omemo.deviceId) ?? 0
    const isAlone = device.does((it) => it.loadRoomRecipients(device.person.jid, jidOf(room))).length === 0
    for (const message of list) {
      // Whoever wasn't allowed to read yet sees an edit or a deletion as one more closed text.
      const isChange = message.omemoError && /^(ed|rt)/.test(message.id)
      const text = textOf(room, message.id)
      if (!text && !isChange) faults.push(`nobody wrote "${message.body}"`)
      if (text?.isUnsure) continue // a browser that was killed has it back, unsent
      if (message.receipt === 'failed' || (message.receipt === 'sending' && !isAlone))
        faults.push(`"${message.body}" is ${message.receipt} (${message.sendError})`)
    }
    for (const { room: where, id: own, versions, by, keys, isUnsure, isDeleted, unsureOn } of texts) {
      if (where !== room) continue
      const [words, last] = [versions[0], versions.at(-1)]
      const [message, ...more] = list.filter((each) => each.id === own)
      if (more.length > 0) faults.push(`${more.length + 1} times "${words}"`)
      if (isUnsure || unsureOn.has(device) || !keys || !(keys.has(id) || by === device)) continue
      if (isDeleted) {
        if (message && !message.retracted) faults.push(`still has "${words}", which was deleted for all`)
      } else if (!message) faults.push(`lacks "${words}"`)
      else if (message.omemoError) faults.push(`"${words}" is closed`)
      else if (message.body !== last) faults.push(`says "${message.body}", not "${last}"`)
    }
    const ages = list.flatMap((message) => textOf(room, message.id)?.age ?? [])
    if (ages.some((age, at) => age < ages[at - 1]!)) faults.push('old after new')
    return faults
  }

  function miscounted(device: TestDevice, room: string, list: readonly ChatMessage[], contact: Contact): string[] {
    const faults: string[] = []
    const own = family.devicesOf(device.person)
    const isSeen = ({ id }: ChatMessage) => own.some((one) => seen.get(one)!.has(id) || perhapsSeen.get(one)!.has(id))
    const isKnown = ({ id }: ChatMessage) => seen.get(device)!.has(id) || told.get(device.person)!.has(id)
    const theirs = list.filter(({ mine }) => !mine)
    const since = insideSince.get(device)!.get(room) ?? Infinity
    const isNews = ({ id, retracted }: ChatMessage) => !retracted && leftAt(id) > since + 1000
    const least = theirs.slice(theirs.findLastIndex(isSeen) + 1).filter(isNews).length
    const most = theirs.filter((one) => !one.retracted && !isKnown(one)).length
    const { unread = 0, lastPreview = '' } = contact
    if (unread > most || unread < least) faults.push(`${unread} unread, not ${least} to ${most}`)
    const last = list.at(-1)
    const line = last ? device.does(({ messagePreviewText }) => messagePreviewText(last)) : ''
    if (lastPreview !== line) faults.push(`the last line is "${lastPreview}", not "${line}"`)
    return faults
  }

  const disorderIn = (room: string) =>
    disorder(
      new Map(
        family.devices.map((device) => [`${device.name} in ${room}`, family.shown(device, room).map(({ id }) => id)]),
      ),
      (id) => textOf(room, id)?.versions[0] ?? id,
    )

  // A family that has one group already.
  for (const device of family.devices.filter(({ name }) => name === 'anna1' || name === 'boris1')) {
    await succeeds(enter(device, 'dacha'))
    noteEntered(device, 'dacha')
    await pass(2000)
  }
  look()
  await pass(60_000)

  return {
    family,
    look,
    steps: {
      ...family.troubles,
      writes: {
        often: 30,
        does: async (device, { pick, number }: Choice) => {
          const room = pick(family.chatsOf(device))
          const which = number()
          await openChat(device, room)
          write(device, room, which)
        },
      },
      edits: {
        often: 4,
        may: ({ isReady }) => isReady,
        does: async (device, choice) => {
          const { text, jid } = pickOwn(device, choice)
          const words = `${text.versions[0]} Нет, позже ${choice.number()}!`
          text.versions.push(words)
          device.does(({ correctMessage }) => correctMessage(jid, text.id, words))
          await pass(20_000) // no other device edits it meanwhile
        },
      },
      'deletes for all': {
        often: 2,
        may: ({ isReady }) => isReady,
        does: (device, choice) => {
          const { text, message } = pickOwn(device, choice)
          text.isDeleted = true
          return family.deleteForAll(device, text.room, message)
        },
      },
      /** More than a room repeats to whoever enters, and more than a page of its archive. */
      'tells a long story in': {
        often: 1,
        may: ({ isReady }) => isReady,
        does: async (device, { pick, number }) => {
          const room = pick(family.chatsOf(device).filter((one) => isInside(device, one)))
          const first = number() * 1000
          await openChat(device, room)
          for (let n = 0; n < 45; n++) {
            write(device, room, first + n)
            await pass(500)
          }
        },
      },
      opens: { often: 6, does: (device, { pick }) => openChat(device, pick(family.chatsOf(device))) },
      'goes back to the list': {
        often: 6,
        may: (device) => device.isOpen && open.has(device),
        does: (device) => {
          open.delete(device)
          left.delete(device)
          device.program.comesToFront(true)
          device.does(({ useSession }) => useSession.getState().setActive(null))
        },
      },
      enters: {
        often: 10,
        may: ({ isReady }) => isReady,
        does: async (device, { pick }) => {
          const room = pick(GROUPS.filter((one) => !isInside(device, one)))
          if (await succeeds(enter(device, room))) noteEntered(device, room)
        },
      },
      'enters and is gone': {
        often: 2,
        may: ({ isReady }) => isReady,
        does: async (device, { pick }) => {
          const room = pick(GROUPS.filter((one) => !contactIn(device, one)))
          enter(device, room).catch(() => {})
          await pass(pick([0, 250, 500, 1000]))
          unsure.get(room)!.add(device.person)
          noteWay(device, room)
          const how = pick(['closed', 'killed', 'offline'] as const)
          await (how === 'offline' ? device.loses('network') : device.close(how))
        },
      },
      leaves: {
        often: 5,
        may: ({ isReady }) => isReady,
        does: async (device, { pick }) => {
          const room = pick(family.chatsOf(device))
          for (const { id, receipt } of family.shown(device, room))
            if (receipt === 'sending' || receipt === 'failed') textOf(room, id)!.isUnsure = true
          const request = { peer: jidOf(room), room: true, unroster: false }
          await succeeds(device.does(({ deleteChat }) => deleteChat(request)))
          if (contactIn(device, room)) unsure.get(room)!.add(device.person) // he reads that it failed
          else noteLeft(device, room)
        },
      },
      'presses «Войти снова» in': {
        often: 5,
        may: ({ isReady }) => isReady,
        does: async (device, { pick }) => {
          const room = pick(family.chatsOf(device).filter((one) => contactIn(device, one)!.mucAbsence))
          const contact = contactIn(device, room)!
          if (await succeeds(device.does(({ enterAgain }) => enterAgain(contact)))) noteEntered(device, room)
        },
      },
      names: {
        often: 1,
        does: (device, { pick }) => {
          const room = pick(family.chatsOf(device))
          const name = pick(['Наши', 'Соседи'])
          tasteOf(device, room).name = name
          device.does(({ useChatPrefs }) => useChatPrefs.getState().setNickname(jidOf(room), name))
        },
      },
      'silences or not': {
        often: 2,
        does: (device, { pick }) => {
          const room = pick(family.chatsOf(device))
          const taste = tasteOf(device, room)
          taste.isMuted = !taste.isMuted
          const until = taste.isMuted ? -1 : undefined
          device.does(({ useChatPrefs }) => useChatPrefs.getState().setMute(jidOf(room), until))
        },
      },
      'makes a backup': {
        often: 1,
        may: ({ isReady }) => isReady,
        does: async (device) => {
          const file = await device.makesBackup()
          const rooms = family.chatsOf(device).filter((room) => family.shown(device, room).length > 0)
          backups.set(device, { file, rooms })
        },
      },
      'restores its backup': {
        often: 1,
        may: (device) =>
          device.isReady &&
          backups.has(device) &&
          family.devices.every((one) => !one.isOpen || one.program.lagMs === 0),
        does: async (device) => {
          const { file, rooms } = backups.get(device)!
          for (const { keys, isDeleted, versions, room, unsureOn } of texts)
            // Nor could it read before what was said in a group that he had left.
            if (!keys || isDeleted || versions.length > 1 || !isInside(device, room)) unsureOn.add(device)
          await device.restores(file)
          for (const room of rooms) deleted.get(device)!.delete(room) // it offers the way in
        },
      },
    },
    gather: async () => {
      await family.scrollUp(() => true)
      quietMoments++
    },
    faults: () => [
      ...wrongs,
      ...family.devices.flatMap((device) => GROUPS.flatMap((room) => faultsOf(device, room))),
      ...GROUPS.flatMap(disorderIn),
    ],
  }
}

lives('whoever is in a group is in it on all of his devices, and reads it whole', begin)
