import type { ChatMessage, MediaKind } from '@/core/session/chatMessage'
import type { BackupEnvelope } from '@/crypto/backup/backupFile'
import type { WaitingFile } from '@/media/outbox/keptFiles'
import { type TestDevice } from '@/shell/testing/device'
import { moveIn } from '@/shell/testing/family'
import { fileService, type Mood } from '@/shell/testing/files'
import { type Choice, type Life, lives, type Step } from '@/shell/testing/life'
import { disorder } from '@/shell/testing/order'
import type { Program } from '@/shell/testing/program'
import { leftAt, pass } from '@/shell/testing/simulation'

/*
 * Photos, voice messages, films, stickers and documents: whatever somebody sent is there once, in one order, and everybody
 * who may read opens the very same bytes. What the server refused waits before his eyes. What was taken back is gone.
 *
 * A step is tried by its name: STORY="anna1 sends photo dacha 1, boris1 is killed 0, quiet" npx vitest run src/shell/lives/files --silent=false
 * What devices can do stands in `loadParts` of `testing/device.ts`, and what the server does with files in `testing/files.ts`.
 */

const KINDS = {
  photo: { ending: 'jpg', mime: 'image/jpeg', size: 2000, shows: 'image' },
  document: { ending: 'pdf', mime: 'application/pdf', size: 6000, shows: 'file' },
  voice: { ending: 'webm', mime: 'audio/webm', size: 1500, shows: 'audio' },
  sticker: { ending: 'webp', mime: 'image/webp', size: 1000, shows: 'sticker' },
  note: { ending: 'webm', mime: 'video/webm', size: 3000, shows: 'videonote' },
  clip: { ending: 'mp4', mime: 'video/mp4', size: 200_000, shows: 'video' },
  /** Too large to lie on the disk while it is uploaded. */
  film: { ending: 'mp4', mime: 'video/mp4', size: 33 * 1024 ** 2, shows: 'video' },
} satisfies Record<string, { ending: string; mime: string; size: number; shows: MediaKind }>
type Kind = keyof typeof KINDS
const SMALL = ['photo', 'photo', 'photo', 'document', 'voice', 'sticker', 'note', 'clip'] as const

/** What leaves within that time may cross. */
const CROSSING_MS = 1000
/** On a slow line an upload and its message take up to ten seconds. */
const PAUSES = Array.from({ length: 60 }, (_, n) => Math.round(50 * 1.1 ** n))

interface Thing {
  /** Unknown until a forwarded file is on its way. */
  id?: string
  kind: Kind | 'text'
  number: number
  /** The number of what is in it: a forwarded thing is the same. */
  content: number
  chat: string
  by: TestDevice
  /** How many quiet moments were before it: what came later stands below. */
  age: number
  isTakenBack?: true
  /** It may have arrived or not. */
  isUnsure?: true
  /** Devices on which it was deleted, and those that may have it or not. */
  hiddenOn: Set<TestDevice>
  unsureOn: Set<TestDevice>
  /** Devices that may not learn that it was taken back. */
  mayStayOn: Set<TestDevice>
  /** It waited where no file fits on the disk: it is gone with the program. */
  isUnkept?: true
  /** What was sent before it with the same press. */
  after?: Thing
  /** Where it was sent from, and how many notices its user had read there before. */
  run: Program
  read: number
}

const titleOf = ({ kind, content }: Pick<Thing, 'kind' | 'content'>) =>
  kind === 'text' ? `№${content}` : `${kind}-${content}.${KINDS[kind].ending}`
const hasLeft = ({ id = '' }: Thing) => leftAt(id) > 0

function bytesOf(kind: Kind, content: number): Uint8Array<ArrayBuffer> {
  const bytes = new Uint8Array(KINDS[kind].size)
  const words = new TextEncoder().encode(`${kind} ${content} `.repeat(50))
  bytes.set(words)
  bytes.set(words, bytes.length - words.length)
  return bytes
}
const isSame = (one: Uint8Array, other: Uint8Array) =>
  one.length === other.length && one.every((byte, at) => byte === other[at])

async function begin(): Promise<Life> {
  const family = await moveIn({ anna1: 'desktop', anna2: 'web', boris1: 'phone', boris2: 'desktop', clara1: 'desktop' })
  await family.confirmAll()
  await family.meetInGroups()

  const things: Thing[] = []
  let quietMoments = 0
  /** What each device has looked at, by the link: nothing when all was well, or what was wrong. */
  const seen = new Map<TestDevice, Map<string, string>>()
  const looking = new WeakMap<Program, Set<string>>()
  const backups = new Map<TestDevice, { file: BackupEnvelope; shown: Thing[] }>()
  /** Films of which people read that they were lost. */
  const lost = new Set<string>()
  /** New devices, and those whose backup knows none of these. */
  const unconfirmed = new Set<TestDevice>()
  const newcomers = new Set<TestDevice>()
  let mood: Mood = 'works'

  const waitingIn = (device: TestDevice, chat: string) =>
    device.does(({ filesTo }) => filesTo(family.jidOf(device, chat)))
  const thingOf = (chat: string, id: string) => things.find((thing) => thing.chat === chat && thing.id === id)

  function add(thing: Pick<Thing, 'id' | 'kind' | 'number' | 'content' | 'chat' | 'by'>): Thing {
    const { program: run, disk } = thing.by
    const added: Thing = {
      ...thing,
      age: quietMoments,
      hiddenOn: new Set(),
      unsureOn: new Set(),
      mayStayOn: new Set(),
      run,
      read: run.toasts.length,
    }
    if (disk.hasNoRoomForFiles) added.isUnkept = true
    // The next file waits ten seconds for a clip, and then what was sent together with that goes, too.
    for (const one of things)
      if (thing.kind !== 'text' && one.by === thing.by && one.chat === thing.chat)
        if (one.after?.kind === 'clip' && !hasLeft(one.after)) delete one.after
    things.push(added)
    return added
  }

  function write(device: TestDevice, { number }: Choice, chat: string): Thing {
    const count = number()
    const id = family.write(device, chat, `№${count}`)
    return add({ id, kind: 'text', number: count, content: count, chat, by: device })
  }

  /** In the open chat, as the composer does. */
  function send(device: TestDevice, { number }: Choice, chat: string, kinds: readonly Kind[]): Thing[] {
    const to = family.jidOf(device, chat)
    const owner = device.person.jid
    const files: WaitingFile[] = []
    device.does(({ useSession }) => useSession.getState().setActive(to))
    const sent = kinds.map((kind) => {
      const count = number()
      const { mime } = KINDS[kind]
      const name = titleOf({ kind, content: count })
      const file = new File([bytesOf(kind, count)], name, { type: mime })
      const id = device.does(({ addressed, makeId, sendVideoNoteMessage }) => {
        if (kind === 'note') {
          void sendVideoNoteMessage(to, file)
          return family.shown(device, chat).findLast(({ mine, mediaKind }) => mine && mediaKind === 'videonote')!.id
        }
        const special = { voice: { spoken: true }, sticker: { mediaKind: 'sticker' as const } }
        const waiting =
          kind === 'voice' || kind === 'sticker'
            ? { owner, to, file, name, mime, messageId: makeId('m'), ...special[kind] }
            : addressed(
                { owner, chat: to },
                { file, name, mime, size: file.size, mode: 'auto', messageId: makeId('m') },
              )
        files.push(waiting)
        return waiting.messageId
      })
      return add({ id, kind, number: count, content: count, chat, by: device })
    })
    device.does(({ sendTogether }) => void sendTogether(files))
    // Pictures go first, and video notes by themselves.
    const row = sent.filter(({ kind }) => kind !== 'note').toSorted((a, b) => rankOf(a) - rankOf(b))
    if (mood === 'works') for (const [at, thing] of row.entries()) thing.after = row[at - 1]
    return sent
  }
  const rankOf = ({ kind }: Thing) => (kind === 'photo' ? 0 : 1)

  /** One of the newest that stand in some chat there. */
  function pickThing(device: TestDevice, { pick }: Choice, which: (thing: Thing, message: ChatMessage) => boolean) {
    const chat = pick(family.chatsOf(device))
    const newest = family.shown(device, chat).slice(-8)
    const found = newest.flatMap((message) => {
      const thing = message.retracted ? undefined : thingOf(chat, message.id)
      return thing && which(thing, message) ? [{ thing, message }] : []
    })
    return pick(found, ({ thing }) => thing.number)
  }

  /** What pages do with each file that comes before somebody's eyes. */
  function openFile(device: TestDevice, kind: Kind, content: number, { mediaUrl = '', mime, fileName }: ChatMessage) {
    const known = seen.get(device) ?? new Map<string, string>()
    seen.set(device, known)
    const running = looking.get(device.program) ?? new Set<string>()
    looking.set(device.program, running)
    if (known.get(mediaUrl) === '' || running.has(mediaUrl)) return
    running.add(mediaUrl)
    void device
      .does(({ fetchAttachmentAsFile }) => fetchAttachmentAsFile(mediaUrl, { fileName, mime }))
      .then(async (file) => new Uint8Array(await file.arrayBuffer()))
      .then(
        (bytes) => known.set(mediaUrl, isSame(bytes, bytesOf(kind, content)) ? '' : `has ${bytes.length} other bytes`),
        (error: unknown) => known.set(mediaUrl, `doesn’t open: ${String(error)}`),
      )
      .finally(() => running.delete(mediaUrl))
  }
  /** Only the newest, and films are too much for all of them. */
  const isOpened = (device: TestDevice, chat: string, message: ChatMessage) =>
    family.shown(device, chat).slice(-12).includes(message) &&
    (!message.fileName?.startsWith('film') || device.name.endsWith('1'))

  function openFiles(): void {
    for (const device of family.devices.filter(({ isReady }) => isReady))
      for (const chat of family.chatsOf(device))
        for (const message of family.shown(device, chat).slice(-12)) {
          const thing = message.retracted || message.omemoError ? undefined : thingOf(chat, message.id)
          if (thing && thing.kind !== 'text' && message.mediaUrl && isOpened(device, chat, message))
            openFile(device, thing.kind, thing.content, message)
        }
  }

  /**
   * Forwarded files get their id once their bytes are there. The newest first: notes have no names, and one before it may
   * have been lost.
   */
  function findForwarded(): void {
    for (const thing of things.filter(({ id }) => id === undefined).toReversed()) {
      const { by, chat, kind, run, read } = thing
      const isIt = (id: string, name?: string, shows?: MediaKind) =>
        !thingOf(chat, id) && (kind === 'note' ? shows === 'videonote' : name === titleOf(thing))
      const waiting = by.isOpen
        ? waitingIn(by, chat).findLast(({ messageId, name, mediaKind }) => isIt(messageId, name, mediaKind))
        : undefined
      const own = family.devicesOf(by.person).filter(({ isOpen }) => isOpen)
      const message = own
        .flatMap((device) => family.shown(device, chat))
        .findLast(({ id, mine, fileName, mediaKind }) => mine && isIt(id, fileName, mediaKind))
      thing.id = waiting?.messageId ?? message?.id
      if (thing.id !== undefined) delete thing.isUnsure
      // The program ended before it had the bytes, or said why it didn't get them.
      else if ((by.program !== run && kind === 'note') || run.toasts.length > read) thing.isUnsure = true
    }
  }

  /** From now on each of them goes by itself. */
  const breakRows = () => {
    for (const thing of things) if (!hasLeft(thing)) delete thing.after
  }

  /** Words that haven't left wait until it is confirmed, and their files go beside them. */
  function noteNew(device: TestDevice): void {
    for (const group of [unconfirmed, newcomers]) group.add(device)
    breakRows()
  }

  /** Everybody compares the fingerprints of new devices. */
  async function confirmNew(): Promise<void> {
    if (unconfirmed.size === 0) return
    await family.confirmAll()
    // A backup may be older than its device's word on the others' new ones.
    for (const thing of things)
      for (const device of unconfirmed.has(thing.by) ? newcomers : unconfirmed) thing.unsureOn.add(device)
    breakRows()
    unconfirmed.clear()
  }

  /** A service that comes back while files are tried takes the next ones first. */
  function setService(next: Mood): void {
    mood = next
    fileService.is(next)
    breakRows()
  }

  /** What the server refused goes with the next send, or by a press on its bubble. */
  function sendAgain(): void {
    for (const device of family.devices)
      for (const chat of family.chatsOf(device)) {
        const held = waitingIn(device, chat).filter((file) => file.held)
        device.does(({ sendTogether, retryChatMessage }) => {
          if (held.length > 0) void sendTogether(held)
          for (const { id, mine, receipt } of family.shown(device, chat))
            if (mine && receipt === 'failed') void retryChatMessage(id, family.jidOf(device, chat))
        })
      }
  }

  /** What happens to files that wait. */
  function followWaiting(): void {
    for (const thing of things.filter((one) => one.by.isOpen && !hasLeft(one))) {
      if (thing.by.disk.hasNoRoomForFiles) thing.isUnkept = true
      if (thing.by.program.lagMs > 0) delete thing.after // words wait for keys, and the file goes beside them
    }
    // A film is gone with its program, and the next one says so.
    for (const { program } of family.devices)
      for (const [, title] of program.toasts.join().matchAll(/«([^»]+)» не ушёл/g)) lost.add(title!)
  }

  function faultsOf(device: TestDevice, chat: string): string[] {
    const faults: string[] = []
    const shown = family.shown(device, chat).filter(({ retracted }) => !retracted)
    for (const { id, body, fileName, omemoError, receipt, sendError } of shown) {
      const thing = thingOf(chat, id)
      const title = thing ? titleOf(thing) : (fileName ?? body)
      // What took something back before a device was there is closed to it, too.
      const mayBeClosed = thing ? thing.unsureOn.has(device) : newcomers.has(device) && id.startsWith('rt')
      if (omemoError && mayBeClosed) continue
      // A video note that no disk had room for: its bubble says so.
      if (receipt === 'failed' && thing?.kind === 'note' && thing.isUnkept && thing.run !== thing.by.program) continue
      if (omemoError) faults.push(`"${body}" instead of ${title}`)
      else if (!thing) faults.push(`nobody sent ${title}`)
      if (receipt === 'sending' || receipt === 'failed') faults.push(`${title} is ${receipt}: ${sendError}`)
    }
    for (const { name, error, held } of waitingIn(device, chat))
      faults.push(`${name} ${held ? 'is held' : 'waits'}: ${error}`)
    for (const thing of things.filter((one) => one.chat === chat && !one.isUnsure)) {
      const title = titleOf(thing)
      const own = shown.filter(({ id }) => id === thing.id)
      const [message] = own
      if (thing.isTakenBack || thing.hiddenOn.has(device)) {
        const isClosed = own.every(({ omemoError }) => omemoError) && thing.unsureOn.has(device)
        const mayStay = thing.mayStayOn.has(device) && !thing.hiddenOn.has(device)
        if (message && !isClosed && !mayStay) faults.push(`${title} was taken back, but is there`)
        continue
      }
      const isGone = lost.has(title) || (thing.isUnkept && thing.run !== thing.by.program)
      if (own.length !== 1 && !(own.length === 0 && (isGone || thing.unsureOn.has(device))))
        faults.push(`${own.length} times ${title}`)
      if (!message || thing.kind === 'text' || message.omemoError || message.receipt === 'failed') continue
      const { mediaKind, mediaUrl = '', fileName } = message
      if (mediaKind !== KINDS[thing.kind].shows) faults.push(`${title} is shown as ${mediaKind}`)
      if (fileName !== title && thing.kind !== 'note') faults.push(`${title} is called ${fileName}`)
      const wrong = seen.get(device)?.get(mediaUrl) ?? (isOpened(device, chat, message) ? 'isn’t open yet' : '')
      if (wrong) faults.push(`${title} ${wrong}`)
    }
    for (const [at, { id }] of shown.entries()) {
      const thing = thingOf(chat, id)
      const after = thing?.after
      if (after && shown.findIndex((one) => one.id === after.id) > at)
        faults.push(`${titleOf(thing)} stands above ${titleOf(after)}`)
    }
    const ages = shown.flatMap(({ id }) => thingOf(chat, id)?.age ?? [])
    if (ages.some((age, at) => age < ages[at - 1]!)) faults.push('old after new')
    return faults.map((fault) => `${device.name} in ${chat}: ${fault}`)
  }

  function disorderIn(chat: string): string[] {
    const devices = family.devices.filter((device) => family.isIn(device, chat))
    const idsOn = (device: TestDevice) => family.shown(device, chat).map(({ id }) => id)
    return disorder(
      new Map(devices.map((device) => [`${device.name} in ${chat}`, idsOn(device).slice(-40)])),
      (id) => {
        const thing = thingOf(chat, id)
        return thing ? titleOf(thing) : id
      },
      (one, other) => Math.abs(leftAt(one) - leftAt(other)) <= CROSSING_MS,
    )
  }

  function holdFaults(device: TestDevice): string[] {
    const uploads = device.does(({ useSession }) => Object.values(useSession.getState().uploadProgress))
    const isUploading = uploads.some((percent) => percent !== undefined)
    const isHeld = device.does(({ isPageHeld }) => isPageHeld())
    return [
      ...(isUploading ? [`${device.name} shows an upload: ${uploads.join()}`] : []),
      ...(isHeld ? [`${device.name} would ask before it is closed`] : []),
    ]
  }

  const steps: Record<string, Step> = {
    writes: { often: 15, does: (device, choice) => write(device, choice, choice.pick(family.chatsOf(device))) },
    sends: {
      often: 30,
      does: (device, choice) => {
        const kind = choice.pick(SMALL)
        send(device, choice, choice.pick(family.chatsOf(device)), [kind])
      },
    },
    'sends a film': {
      often: 0.3,
      does: (device, choice) => send(device, choice, choice.pick(family.chatsOf(device)), ['film']),
    },
    'sends together': {
      often: 6,
      does: (device, choice) => {
        const chat = choice.pick(family.chatsOf(device))
        const kinds = [choice.pick(SMALL), choice.pick(SMALL), choice.pick(SMALL)]
        send(device, choice, chat, kinds)
      },
    },
    'sends with words': {
      often: 6,
      does: (device, choice) => {
        const chat = choice.pick(family.chatsOf(device))
        const kind = choice.pick(SMALL)
        const text = write(device, choice, chat)
        // Words also wait for a decision on a new device, and the file goes beside them.
        const mustWait = [...unconfirmed].some((other) => family.isIn(other, chat))
        for (const thing of send(device, choice, chat, [kind])) if (!mustWait) thing.after = text
      },
    },
    'sends and is gone': {
      often: 6,
      does: async (device, choice) => {
        const kind = choice.pick(SMALL)
        send(device, choice, choice.pick(family.chatsOf(device)), [kind])
        await pass(choice.pick(PAUSES))
        const how = choice.pick(['closed', 'killed', 'offline'] as const)
        await (how === 'offline' ? device.loses('network') : device.close(how))
      },
    },
    forwards: {
      often: 8,
      does: (device, choice) => {
        const isFile = ({ kind }: Thing, { omemoError }: ChatMessage) =>
          kind !== 'text' && kind !== 'film' && !omemoError
        const { thing, message } = pickThing(device, choice, isFile)
        const { kind, content } = thing
        const has = (chat: string) => things.some((one) => one.chat === chat && one.content === content)
        const chat = choice.pick(family.chatsOf(device).filter((one) => !has(one)))
        add({ kind, content, number: choice.number(), chat, by: device })
        device.does(({ forwardMessage }) => void forwardMessage(family.jidOf(device, chat), message, 'друг'))
      },
    },
    'takes back': {
      often: 5,
      does: (device, choice) => {
        const { thing, message } = pickThing(device, choice, ({ by }) => by.person === device.person)
        thing.isTakenBack = true
        // Closed for good where somebody began with a backup from before he confirmed this device, and hasn't done so again.
        if (newcomers.has(device))
          for (const other of unconfirmed) if (other !== device && backups.has(other)) thing.mayStayOn.add(other)
        return family.deleteForAll(device, thing.chat, message)
      },
    },
    'takes out of the pack': {
      often: 2,
      does: (device, { pick }) => {
        const chat = pick(family.chatsOf(device))
        const waiting = waitingIn(device, chat).filter(({ mediaKind }) => mediaKind !== 'videonote')
        const thing = pick(
          waiting.flatMap(({ messageId }) => thingOf(chat, messageId) ?? []),
          ({ number }) => number,
        )
        if (device.does(({ dropFileOf }) => dropFileOf(thing.id!))) thing.isTakenBack = true
        else thing.isUnsure = true
      },
    },
    deletes: {
      often: 2,
      does: (device, choice) => {
        const { thing, message } = pickThing(device, choice, () => true)
        if (message.receipt === 'sending') thing.isUnsure = true
        thing.hiddenOn.add(device)
        return family.deleteForMe(device, thing.chat, message)
      },
    },
    clears: {
      often: 1,
      does: (device, { pick }) => {
        const chat = pick(family.chatsOf(device))
        const shown = family.shown(device, chat)
        const waiting = waitingIn(device, chat)
        for (const thing of things.filter((one) => one.chat === chat)) {
          const message = shown.find(({ id }) => id === thing.id)
          if (message) thing.hiddenOn.add(device)
          else thing.unsureOn.add(device)
          const isOnItsWay = message?.receipt === 'sending' || waiting.some(({ messageId }) => messageId === thing.id)
          if (isOnItsWay || (thing.by === device && thing.id === undefined)) thing.isUnsure = true
        }
        return family.clear(device, chat)
      },
    },
    reloads: {
      often: 3,
      does: async (device) => {
        await device.close('closed')
        await device.open()
      },
    },
    'the file service': {
      often: 5,
      who: 'all',
      does: (_, { pick }) => setService(pick(['works', 'works', 'works', 'away', 'full', 'fails', 'small'] as const)),
    },
    'has room for files or not': {
      often: 2,
      does: ({ disk }) => void (disk.hasNoRoomForFiles = !disk.hasNoRoomForFiles),
    },
    'is new': {
      often: 1,
      who: 'all',
      does: async (_, { pick }) => {
        const isHere = (name: string) => family.devices.some((device) => device.name === name)
        const name = pick(['clara2', 'boris3', 'anna3'].filter((one) => !isHere(one)))
        const device = family.add(name, pick(['web', 'desktop', 'phone'] as const))
        noteNew(device)
        await device.open()
        await pass(20_000)
        family.letAllRead(device)
      },
    },
    'makes a backup': {
      often: 1,
      may: ({ isReady, isAwake }) => isReady && isAwake,
      does: async (device) => {
        const shown = family
          .chatsOf(device)
          .flatMap((chat) =>
            family.shown(device, chat).flatMap(({ id, retracted }) => (!retracted && thingOf(chat, id)) || []),
          )
        backups.set(device, { file: await device.makesBackup(), shown })
      },
    },
    'begins on another computer with its backup': {
      often: 1,
      may: (device) => device.isReady && device.isAwake && backups.has(device),
      does: async (device) => {
        const { file, shown } = backups.get(device)!
        await pass(60_000) // what it wrote has left
        await device.beginsAnewWith(file)
        noteNew(device)
        family.letAllRead(device)
        for (const thing of things) {
          if (thing.by === device && !hasLeft(thing)) thing.isUnsure = true // it lay there
          if (!shown.includes(thing)) thing.unsureOn.add(device)
          thing.hiddenOn.delete(device)
          if (thing.isTakenBack) thing.isUnsure = true // the word about that went with the old keys: `kept` knows who is asked again
        }
      },
    },
  }

  return {
    family,
    steps: {
      ...family.troubles,
      ...family.naps,
      ...Object.fromEntries(
        Object.entries(steps).map(([name, step]) => [name, { may: ({ isAwake }: TestDevice) => isAwake, ...step }]),
      ),
    },
    look: () => {
      findForwarded()
      followWaiting()
      openFiles()
    },
    gather: async () => {
      if (fileService.mood !== 'works') setService('works')
      for (const { disk } of family.devices) disk.hasNoRoomForFiles = false
      await confirmNew()
      sendAgain()
      await family.scrollUp()
      quietMoments++
    },
    faults: () => [
      ...family.devices.flatMap(holdFaults),
      ...family.devices.flatMap((device) => family.chatsOf(device).flatMap((chat) => faultsOf(device, chat))),
      ...[...new Set(family.devices.flatMap(family.chatsOf))].flatMap(disorderIn),
    ],
  }
}

lives('each file is there once, in one order, and opens for everybody who may read', begin)
