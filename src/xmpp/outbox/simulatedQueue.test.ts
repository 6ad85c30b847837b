import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { seededRandom } from '@/core/testing/seededRandom'
import { tries } from '@/core/testing/tries'
import {
  ConnectionChanged,
  DeliveryUnconfirmed,
  KeysElsewhere,
  KeysNotLoaded,
  NoReadersYet,
  ReaderAway,
  ServerFull,
  TextOmemoTrustRequired,
} from '@/xmpp/outbox/outboxErrors'
import { AT_ONCE, type MessageChange, type OutboxItem, outboxKey } from '@/xmpp/outbox/outboxItems'
import { createTextOutbox, type TextOutbox } from '@/xmpp/outbox/textOutbox'

/*
 * Somebody writes, edits, deletes and reacts, in one tab or in several, while lines break, keys are missing, readers are away
 * and browsers die. Once all is well again, each reader has what was meant for him, with its last words.
 */

const CHATS = ['boris@a.test', 'eva@a.test', 'club@conference.a.test']
const STEPS = 60
const PAUSES_MS = [0, 3, 20, 80, 500, 5000, 40_000]
/** Some do a thing all the time, some never. */
const HABITS = [0, 1, 3, 5, 10]
/** Local storage forgets that much when the browser is killed. */
const FORGOTTEN_MS = 60_000
/** So long it takes until the browser has what a tab stores, and again until the other tabs do. */
const TOLD_MS = 2
/** A page reads and writes its database so fast. What was done a moment before its end is gone, whatever it tries. */
const STORED_MS = 50

interface Tab {
  isOpen: boolean
  outbox: TextOutbox
  /** Another tab has stored something. */
  hears: (key: string, text?: string) => void
  /** The line or the account changed. */
  notice: () => void
}

interface Text {
  to: string
  words: string
  writtenIn: Tab
  reactions?: string
  /** "withdrawn": before it went out, so that nobody ever gets it. */
  gone?: 'withdrawn' | 'deleted'
}

const wait = (ms: number) => new Promise<void>((resolve) => setTimeout(resolve, ms))

/** What is wrong at the end of the story with that number. */
async function live(seed: number, tabCount: number): Promise<string[]> {
  const random = seededRandom(seed)
  const texts = new Map<string, Text>()
  const server: OutboxItem[] = []
  const world = { online: true, line: 1, isLineDead: false, keys: true, joined: true, full: false }
  const [untrusted, keyless, away] = [new Set<string>(), new Set<string>(), new Set<string>()]

  let disk: ReadonlyMap<string, string> = new Map()
  let formerDisks: { at: number; disk: typeof disk }[] = []
  const records = new Map<string, unknown>()
  const tabs: Tab[] = []
  /** The tab that has the keys. */
  let holder: Tab

  function openTab(): Tab {
    const tab = { isOpen: true, notice: () => {} } as Tab
    /** A closed page does nothing more. */
    const goesOn = () => (tab.isOpen ? undefined : new Promise<never>(() => {}))
    const seen = new Map(disk)
    const own: string[] = [] // what is on its way to the browser hides what others stored before it
    const put = (on: Map<string, string>, key: string, text?: string) =>
      text === undefined ? on.delete(key) : on.set(key, text)
    const store = (key: string, text?: string) => {
      if (!tab.isOpen) return
      put(seen, key, text)
      own.push(key)
      setTimeout(() => {
        const next = new Map(disk)
        put(next, key, text)
        disk = next
        for (const other of tabs) if (other !== tab) setTimeout(() => other.hears(key, text), TOLD_MS)
        setTimeout(() => own.splice(own.indexOf(key), 1), TOLD_MS)
      }, TOLD_MS)
    }
    tab.hears = (key, text) => {
      if (!own.includes(key)) put(seen, key, text)
      if (tab.isOpen && key === outboxKey('anna@a.test')) tab.outbox.lookElsewhere()
    }
    tab.outbox = createTextOutbox({
      account: () => 'anna@a.test',
      online: () => tab.isOpen && world.online,
      storage: {
        getItem: (key: string) => seen.get(key) ?? null,
        setItem: store,
        removeItem: store,
      } as unknown as Storage,
      database: {
        async change(key, change) {
          await wait(random.between(1, 6))
          await goesOn()
          const changed = change(structuredClone(records.get(key)))
          if (changed !== undefined) records.set(key, structuredClone(changed))
          await wait(1)
        },
      },
      async transmit(item, mayGo) {
        const { line } = world
        const isCutOff = () => !world.online || world.line !== line
        await wait(random.between(1, 40))
        await goesOn()
        if (isCutOff()) throw new ConnectionChanged()
        if (tab !== holder) throw new KeysElsewhere()
        if (!world.keys) throw new KeysNotLoaded()
        if (!item.change && untrusted.has(item.to)) throw new TextOmemoTrustRequired()
        if (keyless.has(item.to)) throw new NoReadersYet()
        if (!(await mayGo(() => true)) || isCutOff()) throw new ConnectionChanged()
        await goesOn()
        if (item.change?.kind === 'reactions' && away.has(item.to)) throw new ReaderAway()
        if (world.full) throw new ServerFull()
        const arrives = !world.isLineDead
        if (arrives) server.push(item)
        await wait(random.between(1, 60))
        await goesOn()
        if (!arrives || isCutOff()) throw new DeliveryUnconfirmed()
      },
      ensureBubble() {},
      defer: ({ to }) => to.includes('conference') && !world.joined,
      subscribe(listener) {
        tab.notice = listener
        return () => {}
      },
      rand: () => random.next(),
    })
    return tab
  }
  for (let place = 0; place < tabCount; place++) tabs.push(openTab())
  holder = tabs[0]!

  const close = (tab: Tab) => {
    tab.isOpen = false
    tab.outbox.stop()
  }
  const takeKeys = (tab: Tab) => {
    holder = tab
    void tab.outbox.takeOver()
  }
  const noticeAll = () => tabs.forEach((tab) => tab.notice())
  const hasLeft = (id: string) => server.some((item) => item.id === id)
  /** A text that somebody sees in the tab with the keys, to do something with it. One from another tab is there soon. */
  const withText = (act: (text: Text, id: string) => void) => () => {
    const seen = [...texts].filter(
      ([id, { gone, writtenIn }]) => !gone && (writtenIn === holder || holder.outbox.has(id) || hasLeft(id)),
    )
    if (seen.length > 0) act(...(random.pick(seen.slice(-3)).toReversed() as [Text, string]))
  }
  /** Turns over whether that is so with one of the chats, and tells the queue when it is over. */
  const turn = (chats: Set<string>, over: (chat: string) => void) => () => {
    const chat = random.pick(CHATS)
    if (chats.delete(chat)) over(chat)
    else chats.add(chat)
  }

  let count = 0
  const steps = {
    writes: () => {
      const [tab, to, id] = [random.pick([holder, ...tabs]), random.pick(CHATS), `m${++count}`]
      texts.set(id, { to, words: id, writtenIn: tab })
      tab.outbox.enqueue({ id, to, body: id, ts: Date.now(), state: AT_ONCE, attempts: 0, wireAttempted: false })
      void tab.outbox.flush(to)
    },
    edits: withText((text, id) => {
      const body = (text.words += '!')
      if (!holder.outbox.rewrite(id, body))
        holder.outbox.change(text.to, { kind: 'edit', targetId: id, body }, Date.now())
    }),
    deletes: withText((text, id) => {
      text.gone = holder.outbox.drop(id) === 'queued' ? 'withdrawn' : 'deleted'
      if (text.gone === 'deleted') holder.outbox.retract(text.to, [id], Date.now())
    }),
    reacts: withText((text, id) => {
      const emojis = random.pick([[], ['🔥'], ['👍'], ['🔥', '👍']])
      text.reactions = emojis.join('')
      holder.outbox.change(text.to, { kind: 'reactions', targetId: id, emojis, before: [] }, Date.now())
    }),
    losesOrFindsTheLine: () => {
      world.online = !world.online
      if (world.online) Object.assign(world, { line: world.line + 1, isLineDead: false })
      noticeAll()
    },
    /** Nobody notices until something isn't confirmed. */
    losesTheLineUnseen: () => (world.isLineDead = true),
    losesOrFindsTheKeys: () => {
      world.keys = !world.keys
      if (world.keys) holder.outbox.resumeKeys()
    },
    doubtsDevices: turn(untrusted, (chat) => holder.outbox.wakeWaiting(chat)),
    writesToNewcomers: turn(keyless, (chat) => holder.outbox.wakeWaiting(chat)),
    missesReaders: turn(away, (chat) => holder.outbox.noteSeen(chat)),
    fillsTheServer: () => (world.full = !world.full),
    leavesOrJoinsTheGroup: () => (world.joined = !world.joined),
    reloadsATab: async () => {
      const place = Math.floor(random.between(0, tabCount))
      const closed = tabs[place]!
      await vi.advanceTimersByTimeAsync(STORED_MS)
      close(closed)
      tabs[place] = openTab()
      for (const text of texts.values()) if (text.writtenIn === closed) text.writtenIn = tabs[place]!
      if (closed === holder) takeKeys(random.pick(tabs))
      await vi.advanceTimersByTimeAsync(STORED_MS)
    },
    killsTheBrowser: async () => {
      await vi.advanceTimersByTimeAsync(STORED_MS)
      for (const tab of tabs) close(tab)
      disk = random.pick(formerDisks).disk
      for (const place of tabs.keys()) tabs[place] = openTab()
      for (const text of texts.values()) text.writtenIn = tabs[0]!
      holder = tabs[0]!
      await vi.advanceTimersByTimeAsync(STORED_MS)
    },
  }
  const habits = Object.values(steps).flatMap((step) => Array<() => unknown>(random.pick(HABITS)).fill(step))
  for (let often = 0; often < 15; often++) habits.push(steps.writes, steps.edits)

  await vi.advanceTimersByTimeAsync(STORED_MS)
  for (let done = 0; done < STEPS; done++) {
    formerDisks = [...formerDisks, { at: Date.now(), disk }].filter(({ at }) => Date.now() - at < FORGOTTEN_MS)
    await random.pick(habits)()
    await vi.advanceTimersByTimeAsync(random.pick(PAUSES_MS))
  }

  Object.assign(world, { online: true, line: world.line + 1, isLineDead: false, keys: true, joined: true, full: false })
  for (const chats of [untrusted, keyless, away]) chats.clear()
  await vi.advanceTimersByTimeAsync(STORED_MS)
  for (const tab of tabs) if (tab !== holder) close(tab)
  noticeAll()
  takeKeys(holder)
  const { outbox } = holder
  for (let round = 0; round < 4; round++) {
    for (const chat of CHATS) outbox.noteSeen(chat)
    for (const { id, state } of outbox.items()) if (state.is === 'failed') outbox.retryNow(id)
    outbox.wakeWaiting()
    void outbox.flush()
    await vi.advanceTimersByTimeAsync(400_000)
  }
  close(holder)

  const wrong = outbox.items().map(({ id }) => `${id} still waits`)
  for (const [id, { words, gone, reactions = '' }] of texts) {
    const about = server.filter(({ change, ...item }) => (change?.targetId ?? item.id) === id)
    const last = (kind: MessageChange['kind']) => about.findLast(({ change }) => change?.kind === kind)?.change
    const edit = last('edit')
    const [text, reacted] = [about.find(({ change }) => !change), last('reactions')]
    const shown = edit?.kind === 'edit' ? edit.body : about.findLast(({ change }) => !change)?.body
    if (gone === 'withdrawn' && text) wrong.push(`${id} was withdrawn, and went out`)
    if (gone === 'deleted' && text && !last('retract')) wrong.push(`${id} wasn't deleted`)
    if (gone) continue
    if (shown !== words) wrong.push(`${id} reads ${shown}, not ${words}`)
    if (reacted?.kind === 'reactions' && reacted.emojis.join('') !== reactions) wrong.push(`${id}: other reactions`)
  }
  return wrong
}

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

test.each([
  ['one tab', 1],
  ['two tabs', 2],
  ['three tabs', 3],
])('whatever happens to a queue in %s, all of it arrives as it was last meant', async (_name, tabCount) => {
  const { numRuns, seed } = tries(30)
  for (let run = seed; run < seed + numRuns; run++) expect([run, ...(await live(run, tabCount))]).toEqual([run])
})
