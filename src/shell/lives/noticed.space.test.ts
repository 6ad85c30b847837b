import { conversationKey } from '@/core/jid'
import type { ChatMessage } from '@/core/session/chatMessage'
import { isChat } from '@/core/session/contact'
import type { TestDevice } from '@/shell/testing/device'
import { moveIn } from '@/shell/testing/family'
import { type Choice, type Life, lives } from '@/shell/testing/life'
import { pass } from '@/shell/testing/simulation'
import type { Person } from '@/xmpp/testing/people'

/*
 * The list of chats tells the truth: at each chat stands how many texts and missed calls came since its reader had it
 * before his eyes on any of his devices, and the last words that were said there. Whoever has gone out has nothing before
 * his eyes, and a computer rings for the first text that he hasn't read.
 *
 * A step is tried by its name: STORY="anna1 writes dacha 1, boris1 opens dacha, quiet" npx vitest run src/shell/lives/noticed --silent=false
 * What devices can do stands in `loadParts` of `testing/device.ts`.
 */

const RINGS_WITHIN_MS = 5000

/** Instead of the time at which a call was seen: its device may have forgotten that. */
const PERHAPS = -1

async function begin(): Promise<Life> {
  const family = await moveIn({ anna1: 'desktop', anna2: 'web', boris1: 'phone', boris2: 'desktop', clara1: 'desktop' })
  await family.confirmAll()
  await family.meetInGroups()

  /** Texts that each person had before his eyes, by id. His devices tell each other of them, but not of taken back ones. */
  const setsByPerson = () => new Map(family.people.map((person) => [person, new Set<string>()]))
  const read = setsByPerson()
  const setsByDevice = () => new Map(family.devices.map((device) => [device, new Set<string>()]))
  /** Missed calls, and when they were seen: other devices learn of them only with the next text. */
  const seenCalls = new Map(family.devices.map((device) => [device, new Map<string, number>()]))
  /** Texts that were deleted on a device, or never came into a chat that was emptied there. */
  const missing = setsByDevice()
  const archived = setsByDevice()
  const removed = setsByDevice()
  /** The chat that is on the screen. */
  const open = new Map<TestDevice, string>()
  /**
   * What somebody wrote while one of his devices had no line, by the others that hear of it only later: then they take him
   * for gone, though he may have come back since. What comes there meanwhile is perhaps read.
   */
  const late = setsByDevice()
  const perhapsRead = setsByPerson()
  const calls = new Map<string, number>()
  const said = new Map<string, string[]>()

  const hasSeen = (device: TestDevice, call: string) => (seenCalls.get(device)!.get(call) ?? PERHAPS) !== PERHAPS

  function look(): void {
    for (const [device, chats] of removed)
      for (const chat of chats) if (family.shown(device, chat).length > 0) chats.delete(chat) // a new text brought it back
    for (const device of open.keys())
      if (device.isOpen) see(device)
      else open.delete(device)
    for (const device of family.devices) if (device.isOpen && device.platform === 'desktop') noteSilence(device)
  }

  /** Whoever sits before an open chat sees what comes. */
  function see(device: TestDevice): void {
    const chat = open.get(device)
    if (!chat || !device.program.isWatched) return
    const isSure = late.get(device)!.size === 0
    for (const { id, mine, callEvent, retracted } of family.shown(device, chat))
      if (retracted || mine) continue
      else if (!isSure && !callEvent) perhapsRead.get(device.person)!.add(id)
      else if (!isSure) seenCalls.get(device)!.set(id, seenCalls.get(device)!.get(id) ?? PERHAPS)
      else if (!callEvent) read.get(device.person)!.add(id)
      else if (!hasSeen(device, id)) seenCalls.get(device)!.set(id, Date.now())
  }

  /** Chats in which a first unread text has come, by address, and when: a computer rings for it. */
  const awaited = new Map(family.devices.map((device) => [device, new Map<string, number>()]))
  const onlineSince = new Map<TestDevice, number>()
  const silent: string[] = []

  function awaitRing(device: TestDevice, chat: string, unreadBefore: number): void {
    const isSeen = open.get(device) === chat && device.program.isWatched
    const news = family.shown(device, chat).at(-1)
    if (isSeen || unreadBefore > 0 || !news || news.mine || news.callEvent) return
    const came = onlineSince.get(device) ?? Infinity
    if (news.ts < came + 5000) return // what came while the program was closed shows in the list alone
    awaited.get(device)!.set(family.jidOf(device, chat), Date.now())
  }
  function noteSilence(device: TestDevice): void {
    for (const [jid, since] of awaited.get(device)!) {
      if (Date.now() - since < RINGS_WITHIN_MS) continue
      awaited.get(device)!.delete(jid)
      const { contacts } = device.does(({ useSession }) => useSession.getState())
      if (contacts.find((contact) => contact.jid === jid)?.unread) silent.push(`${device.name} didn’t ring for ${jid}`)
    }
  }

  for (const device of family.devices) {
    device.onStarted = () => {
      awaited.get(device)!.clear()
      onlineSince.delete(device)
      device.does(({ useSession }) =>
        useSession.subscribe((now, before) => {
          see(device)
          if (now.conn === 'online' && !onlineSince.has(device)) onlineSince.set(device, Date.now())
          if (now.messages === before.messages) return
          for (const chat of family.chatsOf(device)) {
            const jid = family.jidOf(device, chat)
            const key = conversationKey(now.jid ?? '', jid)
            if ((now.messages[key]?.length ?? 0) > (before.messages[key]?.length ?? 0))
              awaitRing(device, chat, before.contacts.find((contact) => contact.jid === jid)?.unread ?? 0)
          }
        }),
      )
      const { tremzorchat } = window as { tremzorchat?: object }
      const notifyShow = ({ peerJid = '' }: { peerJid?: string }) => {
        awaited.get(device)!.delete(peerJid)
        return Promise.resolve({ ok: true })
      }
      if (tremzorchat) Object.assign(tremzorchat, { notifyShow })
    }
    device.program.run(device.onStarted)
  }

  /** He is back at that device: only what it hasn't heard of yet can still mislead it. */
  function comeBack(device: TestDevice): void {
    const here = family.chatsOf(device).flatMap((chat) => family.shown(device, chat))
    for (const { id } of here) late.get(device)!.delete(id)
    device.program.comesToFront(true)
  }

  async function openChat(device: TestDevice, chat: string): Promise<void> {
    const isThere = device.program.isWatched && open.get(device) === chat
    if (!isThere) open.delete(device) // he only passes by the one before
    comeBack(device)
    if (isThere) return look()
    device.does(({ useSession }) => useSession.getState().setActive(family.jidOf(device, chat)))
    open.set(device, chat)
    removed.get(device)!.delete(chat)
    await pass(1000)
    look()
  }

  async function write(
    device: TestDevice,
    { pick, number }: Choice,
    chat = pick(family.chatsOf(device)),
  ): Promise<void> {
    await openChat(device, chat)
    const id = family.write(device, chat, `Привет №${number()}.`)
    // Nobody sits before his others any more, and those with a line hear of it.
    for (const other of family.devicesOf(device.person))
      if (other === device) continue
      else if (device.isReady && other.isReady) open.delete(other)
      else late.get(other)!.add(id)
    said.set(chat, [...(said.get(chat) ?? []), id])
    for (const other of family.devices)
      if (other.person === device.person && removed.get(other)!.has(chat)) missing.get(other)!.add(id)
  }

  function goBack(device: TestDevice): void {
    open.delete(device)
    comeBack(device)
    device.does(({ useSession }) => useSession.getState().setActive(null))
  }

  /** One of the newest there: a story calls it by its number. */
  function pickText(device: TestDevice, chat: string, { pick }: Choice, which: (message: ChatMessage) => boolean) {
    const texts = family.shown(device, chat).filter(({ callEvent, retracted }) => !callEvent && !retracted)
    return pick(texts.filter(which).slice(-4), ({ body }) => /\d+/.exec(body)![0])
  }

  function empty(device: TestDevice, chat: string): void {
    for (const id of said.get(chat) ?? []) missing.get(device)!.add(id)
    for (const { id } of family.shown(device, chat)) seenCalls.get(device)!.set(id, 0)
  }

  /** What stands in that chat and wasn't before its reader's eyes, at least there. */
  function unreadOf(device: TestDevice, chat: string): ChatMessage[] {
    const list = family.shown(device, chat)
    const seen = read.get(device.person)!
    const lastRead = list.findLastIndex(({ id, mine }) => !mine && seen.has(id))
    // What he doesn't have on another device counts as read with whatever he reads there later.
    const isPassedOver = (id: string) => family.devicesOf(device.person).some((own) => missing.get(own)!.has(id))
    return list.filter(({ id, mine, callEvent, retracted }, at) => {
      if (mine || retracted) return false
      if (callEvent) return callEvent === 'missed' && at > lastRead && !hasSeen(device, id)
      return !seen.has(id) && !(at < lastRead && isPassedOver(id))
    })
  }

  const isSeenBy = (person: Person, call: string) =>
    family.devicesOf(person).some((device) => seenCalls.get(device)!.has(call))

  function faultsOf(device: TestDevice): string[] {
    const { contacts } = device.does(({ useSession }) => useSession.getState())
    const listed = device.does(({ useChatPrefs }) =>
      useChatPrefs.getState().filterContacts(contacts.filter(isChat), { type: 'all' }),
    )
    return family.chatsOf(device).flatMap((chat) => {
      const faults: string[] = []
      const jid = family.jidOf(device, chat)
      const list = family.shown(device, chat)
      const contact = contacts.find((each) => each.jid === jid)
      const unread = unreadOf(device, chat)
      const seenElsewhere = unread.filter(({ id, callEvent }) =>
        callEvent ? isSeenBy(device.person, id) : perhapsRead.get(device.person)!.has(id),
      )
      const count = contact?.unread ?? 0
      if (count > unread.length || count < unread.length - seenElsewhere.length)
        faults.push(`${contact?.unread} unread, not ${unread.length}: ${unread.map(({ body }) => body).join(' ')}`)
      const last = list.at(-1)
      const line = last ? device.does(({ messagePreviewText }) => messagePreviewText(last)) : ''
      if (contact && (contact.lastPreview ?? '') !== line)
        faults.push(`the last line is "${contact.lastPreview}", not "${line}"`)
      const missed = list.filter(({ mine, callEvent }) => !mine && callEvent === 'missed').length
      if (missed > (calls.get(chat) ?? 0)) faults.push(`${missed} missed calls, not ${calls.get(chat)}`)
      const isMeant = !archived.get(device)!.has(chat) && !(removed.get(device)!.has(chat) && list.length === 0)
      if (listed.some((each) => each.jid === jid) !== isMeant) faults.push(`is ${isMeant ? 'not ' : ''}in the list`)
      if (contact?.name?.includes('@')) faults.push(`is called ${contact.name}`)
      return faults.map((fault) => `${device.name} in ${chat}: ${fault}`)
    })
  }

  return {
    family,
    look,
    steps: {
      ...family.troubles,
      'is killed': {
        ...family.troubles['is killed']!,
        does: (device, { pick }) => {
          const forgotten = pick([0, 0, 5, 60]) * 1000
          const seen = seenCalls.get(device)!
          for (const [id, at] of seen) if (at > Date.now() - forgotten) seen.set(id, PERHAPS) // and nobody tells it
          return device.close('killed', forgotten)
        },
      },
      writes: { often: 30, does: write },
      'crosses with somebody in the metro': {
        often: 3,
        may: ({ hasLine }) => hasLine,
        does: async (device, choice) => {
          const chat = choice.pick(family.chatsOf(device))
          const others = family.devices.filter((other) => family.isIn(other, chat) && other.person !== device.person)
          const other = choice.pick(others.filter(({ hasLine }) => hasLine))
          await device.loses('network')
          await write(other, choice, chat)
          await write(device, choice, chat)
          goBack(device)
          await pass(90_000)
        },
      },
      opens: { often: 12, does: (device, { pick }) => openChat(device, pick(family.chatsOf(device))) },
      'goes back to the list': {
        often: 12,
        may: (device) => device.isOpen && open.has(device),
        does: goBack,
      },
      'goes into the background': {
        often: 8,
        may: (device) => device.isOpen && device.program.isFront,
        does: (device) => device.program.comesToFront(false),
      },
      'calls in vain': {
        often: 3,
        may: ({ isReady }) => isReady,
        does: async (device, { pick }) => {
          const chat = pick(family.directChatsOf(device))
          device.does(
            ({ calls: call }) => void call.startOutgoing(family.jidOf(device, chat), ['audio']).catch(() => {}),
          )
          calls.set(chat, (calls.get(chat) ?? 0) + 1)
          const seconds = pick([3, 12, 50])
          await pass(2000)
          for (const other of family.devices) if (other.rings) open.delete(other) // nobody sits there, or he would take it
          await pass((seconds - 2) * 1000)
          device.does(({ calls: call }) => void call.hangup())
          await pass(3000)
        },
      },
      deletes: {
        often: 3,
        does: async (device, choice) => {
          const chat = choice.pick(family.chatsOf(device))
          const message = pickText(device, chat, choice, ({ omemoError }) => !omemoError)
          await openChat(device, chat)
          await family.deleteForMe(device, chat, message)
        },
      },
      'deletes for all': {
        often: 2,
        does: (device, choice) => {
          const chat = choice.pick(family.chatsOf(device))
          const message = pickText(device, chat, choice, ({ mine }) => mine)
          return family.deleteForAll(device, chat, message)
        },
      },
      clears: {
        often: 0.8,
        does: (device, { pick }) => {
          const chat = pick(family.chatsOf(device))
          empty(device, chat)
          return family.clear(device, chat)
        },
      },
      'removes the chat': {
        often: 0.8,
        does: (device, { pick }) => {
          const chat = pick(family.directChatsOf(device))
          empty(device, chat)
          removed.get(device)!.add(chat)
          if (open.get(device) === chat) open.delete(device)
          return family.remove(device, chat)
        },
      },
      'archives or takes back': {
        often: 1,
        does: (device, { pick }) => {
          const chat = pick(family.chatsOf(device))
          const chats = archived.get(device)!
          const isArchived = !chats.delete(chat)
          if (isArchived) chats.add(chat)
          device.does(({ useChatPrefs }) => useChatPrefs.getState().setArchived(family.jidOf(device, chat), isArchived))
        },
      },
      'starts and writes': {
        often: 2,
        may: ({ isOpen }) => !isOpen,
        does: async (device, choice) => {
          await device.open()
          await write(device, choice)
        },
      },
    },
    gather: () => family.scrollUp(),
    faults: () => [...silent, ...family.devices.flatMap(faultsOf)],
  }
}

lives('each chat in the list tells how much is new there, and what was said last', begin)
