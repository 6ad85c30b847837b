import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { HIDDEN_BODY_PREFIXES } from '@/core/protocol/hiddenBody'
import { steadyNow } from '@/core/serverTime'
import { KEYS_ELSEWHERE } from '@/xmpp/client/keysElsewhere'
import {
  ConnectionChanged,
  DeliveryUnconfirmed,
  KeysElsewhere,
  KeysNotLoaded,
  NoReadersYet,
  TextOmemoTrustRequired,
  TextOmemoUnavailable,
} from '@/xmpp/outbox/outboxErrors'
import { AT_ONCE, MAX_ATTEMPTS, outboxKey, retryDelayMs, type OutboxItem } from '@/xmpp/outbox/outboxItems'
import { useTextOutbox } from '@/xmpp/outbox/outboxStore'
import { createTextOutbox, type OutboxHooks, type TextOutbox } from '@/xmpp/outbox/textOutbox'

const memoryStorage = () => {
  const map = new Map<string, string>()
  return {
    getItem: (key: string) => map.get(key) ?? null,
    setItem: (key: string, value: string) => void map.set(key, value),
    removeItem: (key: string) => void map.delete(key),
  } as unknown as Storage
}

const text = (id: string, more: Partial<OutboxItem> = {}): OutboxItem => ({
  id,
  to: 'bob@a.test',
  body: id,
  ts: Number(id.replace(/\D/g, '')) || 0,
  state: AT_ONCE,
  attempts: 0,
  wireAttempted: false,
  ...more,
})

/** The same as it is stored. */
const stored = (id: string, more: object = {}) => ({ ...text(id), state: undefined, nextAt: 0, ...more })

const state = { account: 'ann@a.test', online: true }
let storage: Storage
let changed: () => void
let outbox: TextOutbox
const sent: string[] = []

function start(hooks: Partial<OutboxHooks> = {}): TextOutbox {
  outbox = createTextOutbox({
    account: () => state.account,
    online: () => state.online,
    transmit: async (item, mark) => {
      if (!(await mark(() => true))) throw new Error('changed')
      sent.push(item.id)
    },
    ensureBubble: () => {},
    subscribe: (listener) => {
      changed = listener
      return () => {}
    },
    rand: () => 0.5,
    storage,
    ...hooks,
  })
  return outbox
}

beforeEach(() => {
  vi.useFakeTimers()
  Object.assign(state, { account: 'ann@a.test', online: true })
  storage = memoryStorage()
  sent.length = 0
})
afterEach(() => {
  outbox.stop()
  vi.useRealTimers()
})

test('texts leave in the order written and the stored queue empties', async () => {
  start()
  for (const id of ['m2', 'm1', 'm3']) outbox.enqueue(text(id))
  expect(storage.getItem(outboxKey('ann@a.test'))).toContain('"m3"')
  await outbox.flush()
  expect(sent).toEqual(['m1', 'm2', 'm3'])
  expect(storage.getItem(outboxKey('ann@a.test'))).toBeNull()
})

test('whoever calls a message like something that every object has finds nothing waiting for it', () => {
  start({ transmit: () => Promise.reject(new Error('нет')) })
  outbox.enqueue(text('m1'))
  outbox.change('bob@a.test', { kind: 'edit', targetId: 'm0', body: 'Привет' }, 2)
  const { phase, changes, trustPending, plaintextCandidates } = useTextOutbox.getState()
  for (const table of [phase, changes, trustPending, plaintextCandidates])
    for (const id of ['constructor', '__proto__']) expect(table[id]).toBeUndefined()
})

test('a reaction that a program returns each time doesn’t go to it for ever', async () => {
  start()
  outbox.change('bob@a.test', { kind: 'reactions', targetId: 'm1', emojis: ['🪐'], before: [] }, 1)
  for (let minute = 0; minute < 20; minute++) {
    await vi.advanceTimersByTimeAsync(60_000)
    outbox.noteReturned(sent.at(-1)!)
  }
  expect(sent).toHaveLength(6)
})

test('a friend who was away is told of a heart again: an earlier version doesn’t find it in the archive', async () => {
  let isAway = true
  const hearts: unknown[] = []
  start({ isAway: () => isAway, transmit: ({ change }) => Promise.resolve(void hearts.push(change)) })
  outbox.change('bob@a.test', { kind: 'reactions', targetId: 'm1', emojis: ['🪐'], before: [] }, 1)
  await vi.advanceTimersByTimeAsync(600_000)
  isAway = false
  for (const _presence of ['comes', 'comes again']) {
    outbox.noteSeen('bob@a.test/phone')
    await vi.advanceTimersByTimeAsync(600_000)
  }
  expect(hearts).toMatchObject([{ emojis: ['🪐'] }, { emojis: ['🪐'], isKept: true }])
})

test('six counted failures end in failed, with growing pauses', async () => {
  const failed = vi.fn()
  const transmit = vi.fn(() => Promise.reject(new Error('нет')))
  start({ transmit, onFailed: failed })
  outbox.enqueue(text('m1'))
  await outbox.flush()
  expect(useTextOutbox.getState().phase).toEqual({ m1: 'retrying' })
  await vi.advanceTimersByTimeAsync(retryDelayMs(1, 0.5) - 1)
  expect(transmit).toHaveBeenCalledTimes(1)
  await vi.advanceTimersByTimeAsync(200_000)
  expect(transmit).toHaveBeenCalledTimes(MAX_ATTEMPTS)
  expect(failed).toHaveBeenCalledWith(expect.objectContaining({ id: 'm1', error: 'нет' }))
  expect(useTextOutbox.getState().phase).toEqual({ m1: 'failed' })
})

test('no text overtakes an earlier one to the same chat that waits for another try', async () => {
  let refused = false
  start({
    transmit: (item) => {
      if (item.id === 'm1' && !refused) {
        refused = true
        return Promise.reject(new Error('нет'))
      }
      sent.push(item.id)
      return Promise.resolve()
    },
  })
  outbox.enqueue(text('m1'))
  await outbox.flush()
  outbox.enqueue(text('m2'))
  outbox.enqueue(text('m3', { to: 'carol@a.test' }))
  await outbox.flush()
  expect(sent).toEqual(['m3'])
  await vi.runAllTimersAsync()
  expect(sent).toEqual(['m3', 'm1', 'm2'])
})

test('a chat whose server says nothing holds up no other, and only one text at a time is on the line', async () => {
  let onTheLine = 0
  let most = 0
  start({
    transmit: async (item, mark) => {
      if (item.to === 'silent@b.test') await new Promise(() => {})
      if (!(await mark(() => true))) throw new ConnectionChanged()
      most = Math.max(most, ++onTheLine)
      await new Promise((resolve) => setTimeout(resolve, 10))
      onTheLine -= 1
      sent.push(item.id)
    },
  })
  outbox.enqueue(text('m1', { to: 'silent@b.test' }))
  void outbox.flush()
  for (const id of ['m2', 'm4']) outbox.enqueue(text(id))
  outbox.enqueue(text('m3', { to: 'carol@a.test' }))
  const over = vi.fn()
  void outbox.flush('bob@a.test').then(over)
  await vi.advanceTimersByTimeAsync(30)
  expect(sent).toEqual(['m2', 'm3', 'm4'])
  expect(most).toBe(1)
  expect(over).toHaveBeenCalled()
})

test.each(['the line', 'a slow disk'])(
  'a text that waits for %s is sealed anew once its readers have changed',
  async (what) => {
    let confirm = () => {}
    const saved = new Promise<void>((resolve) => (confirm = resolve))
    const slow = { change: vi.fn(() => saved).mockResolvedValueOnce() }
    const readers = new Set(['phone', 'stolen phone'])
    start({
      database: what === 'the line' ? null : slow,
      transmit: async (item, mark) => {
        const sealedFor = [...readers].join()
        if (!(await mark(() => sealedFor === [...readers].join()))) throw new ConnectionChanged()
        sent.push(`${item.id} for ${sealedFor}`)
        if (item.id === 'm1') await saved
      },
    })
    if (what === 'the line') outbox.enqueue(text('m1', { to: 'carol@a.test' }))
    outbox.enqueue(text('m2'))
    void outbox.flush()
    await vi.advanceTimersByTimeAsync(0)
    readers.delete('stolen phone') // an own device: the queue hears nothing of it
    confirm()
    await vi.runAllTimersAsync()
    expect(sent.at(-1)).toBe('m2 for phone')
  },
)

test('an attempt that lost its connection to a new one goes on there, uncounted', async () => {
  const errors = [new ConnectionChanged()]
  const transmit = vi.fn(() => (errors.length > 0 ? Promise.reject(errors.pop()!) : Promise.resolve()))
  const failed = vi.fn()
  start({ transmit, onRetryLater: failed })
  outbox.enqueue(text('m1'))
  await outbox.flush()
  expect(outbox.items()).toEqual([])
  expect(failed).not.toHaveBeenCalled()
})

test('a dropped line costs no attempt, an unconfirmed stanza does and stays first', async () => {
  const errors: Error[] = [new Error('down'), new DeliveryUnconfirmed()]
  start({
    transmit: () => {
      state.online = false
      return Promise.reject(errors.shift()!)
    },
  })
  outbox.enqueue(text('m1'))
  await outbox.flush()
  expect(outbox.items()).toMatchObject([{ attempts: 0 }])
  state.online = true
  await outbox.flush()
  expect(outbox.items()).toMatchObject([{ attempts: 1, state: { is: 'due', at: steadyNow() } }])
})

test('a text parked for trust goes out after the decision, also one that came meanwhile', async () => {
  let decide = () => {}
  const answers = [
    () => Promise.reject(new TextOmemoTrustRequired('Подтвердите')),
    () =>
      new Promise<void>((_, reject) => {
        decide = () => reject(new TextOmemoTrustRequired('Подтвердите'))
      }),
    () => Promise.resolve(),
  ]
  start({ transmit: () => answers.shift()!() })
  outbox.enqueue(text('m1'))
  await outbox.flush()
  expect(useTextOutbox.getState().trustPending).toEqual({ m1: 'bob@a.test' })
  expect(useTextOutbox.getState().plaintextCandidates).toEqual({ m1: true })
  outbox.wakeWaiting('carol@a.test')
  expect(useTextOutbox.getState().phase).toEqual({ m1: 'trust' })
  outbox.wakeWaiting('bob@a.test')
  await vi.advanceTimersByTimeAsync(0)
  outbox.wakeWaiting('bob@a.test')
  decide()
  await vi.runAllTimersAsync()
  expect(outbox.items()).toEqual([])
})

test('a text that is being sealed when a device is confirmed lets the parked ones go first', async () => {
  let trusted = false
  start({
    transmit: async (item, mark) => {
      await Promise.resolve() // encryption
      if (item.id === 'm2' && !trusted) {
        trusted = true
        outbox.wakeWaiting('bob@a.test')
      }
      if (!trusted) throw new TextOmemoTrustRequired('Подтвердите')
      if (!(await mark(() => true))) throw new ConnectionChanged()
      sent.push(item.id)
    },
  })
  outbox.enqueue(text('m1'))
  await outbox.flush()
  outbox.enqueue(text('m2'))
  await outbox.flush()
  await vi.runAllTimersAsync()
  expect(sent).toEqual(['m1', 'm2'])
})

test.each([
  ['lets the ones go first that waited for it', 'm3', ['m1', 'm2', 'm3']],
  ['passes them when it needs none itself', HIDDEN_BODY_PREFIXES[0], ['m3']],
])('what is written before the news of a confirmation is there %s', async (_name, body, order) => {
  let isConfirmed = false
  start({
    transmit: async (item, mark) => {
      if (!isConfirmed && item.body !== HIDDEN_BODY_PREFIXES[0]) throw new TextOmemoTrustRequired('Подтвердите')
      if (!(await mark(() => true))) throw new ConnectionChanged()
      sent.push(item.id)
    },
  })
  for (const id of ['m1', 'm2']) outbox.enqueue(text(id))
  await outbox.flush()
  isConfirmed = body === 'm3'
  outbox.enqueue(text('m3', { body }))
  await outbox.flush()
  expect(sent).toEqual(order)
})

test('a change waits for the text that it names and for no other; of edits only the newest goes', async () => {
  let isThere = false
  start({
    transmit: ({ id, change }) => {
      if (!change && !isThere) return Promise.reject(new NoReadersYet('Нет ключей'))
      sent.push(change ? `${change.kind} ${change.targetId}` : id)
      return Promise.resolve()
    },
  })
  outbox.enqueue(text('m1'))
  await outbox.flush()
  outbox.change('bob@a.test', { kind: 'reactions', targetId: 'm1', emojis: ['🔥'], before: [] }, 2)
  outbox.change('bob@a.test', { kind: 'retract', targetId: 'm0' }, 3)
  await outbox.flush()
  expect(sent).toEqual(['retract m0'])
  state.online = false
  for (const body of ['раз', 'два']) outbox.change('bob@a.test', { kind: 'edit', targetId: 'm1', body }, 4)
  outbox.stop()
  start({ transmit: ({ id, change }) => Promise.resolve(void sent.push(change?.kind === 'edit' ? change.body : id)) })
  expect(useTextOutbox.getState().changes).toMatchObject({ m1: { change: { body: 'два' }, phase: 'waiting' } })
  state.online = isThere = true
  void outbox.flush()
  await vi.runAllTimersAsync()
  expect(sent).toEqual(['retract m0', 'm1', expect.stringMatching(/^rx/), 'два'])
})

test('of two edits of a text that hasn’t left the later one counts, also where it was being tried at the first', () => {
  state.online = false
  start()
  outbox.enqueue(text('m1'))
  outbox.change('bob@a.test', { kind: 'edit', targetId: 'm1', body: 'в семь' }, 2)
  expect(outbox.rewrite('m1', 'в восемь')).toBe(true)
  expect(outbox.items()).toMatchObject([{ id: 'm1', body: 'в восемь' }])
})

test('a text that is deleted while it is being encrypted never leaves, and nobody has to delete it', async () => {
  let encrypted = () => {}
  start({
    async transmit({ id }, mark) {
      await new Promise<void>((done) => (encrypted = done))
      if (await mark(() => true)) sent.push(id)
      else throw new ConnectionChanged()
    },
  })
  outbox.enqueue(text('m1'))
  const done = outbox.flush()
  await vi.advanceTimersByTimeAsync(0)
  expect(outbox.drop('m1')).toBe('queued')
  encrypted()
  await done
  expect(sent).toEqual([])
})

test('who deletes a chat still has his deletions sent, unless he has left the group', () => {
  state.online = false
  start()
  outbox.enqueue(text('m1'))
  outbox.change('bob@a.test', { kind: 'edit', targetId: 'm0', body: 'раз' }, 2)
  outbox.change('bob@a.test', { kind: 'retract', targetId: 'm2' }, 2)
  outbox.change('dacha@groups.a.test', { kind: 'retract', targetId: 'm3' }, 2)
  expect(outbox.dropChat('bob@a.test')).toBe(2)
  expect(outbox.dropChat('dacha@groups.a.test')).toBe(0)
  expect(outbox.items().map(({ change }) => change?.targetId)).toEqual(['m2', 'm3'])
  expect(outbox.dropChat('dacha@groups.a.test', true)).toBe(1)
})

test('thousands of deletions are encrypted a few at a time, and a text goes between them', async () => {
  let ahead = 0
  let most = 0
  start({
    async transmit(item, mark) {
      most = Math.max(most, ++ahead)
      await new Promise((resolve) => setTimeout(resolve))
      if (await mark(() => true)) sent.push(item.id)
      ahead--
    },
  })
  const ids = Array.from({ length: 100 }, (_, n) => `old${n}`)
  outbox.retract('bob@a.test', ids, 1)
  outbox.enqueue(text('m2'))
  await vi.advanceTimersByTimeAsync(5000)
  expect(sent).toHaveLength(101)
  expect(sent.indexOf('m2')).toBeLessThan(20)
  expect(most).toBeLessThan(20)
})

test('a clock that is set back by hours holds no text up', async () => {
  const transmit = vi.fn<OutboxHooks['transmit']>().mockRejectedValueOnce(new Error('busy')).mockResolvedValue()
  start({ transmit })
  outbox.enqueue(text('m1'))
  await outbox.flush()
  vi.setSystemTime(Date.now() - 3 * 3_600_000)
  await vi.advanceTimersByTimeAsync(10_000)
  expect(outbox.items()).toEqual([])
})

test('hundreds of deletions that wait for their group are not tried one by one', async () => {
  const publish = vi.fn()
  onTestFinished(useTextOutbox.subscribe(publish))
  start({ defer: () => true })
  const ids = Array.from({ length: 300 }, (_, n) => `old${n}`)
  outbox.retract('club@groups.a.test', ids, 1)
  await vi.advanceTimersByTimeAsync(4000)
  expect(publish.mock.calls.length).toBeLessThan(300)
})

test('what earlier versions stored about a wait is read', () => {
  const queue = [
    stored('m1', { awaitingTrust: true }),
    stored('m2', { to: 'club@a.test', waitsFor: 'trust', member: 'vera@a.test' }),
    stored('m3', { to: 'carol@a.test', waitsFor: 'reader' }),
    stored('m4', { to: 'eve@a.test', held: { for: 'keys' }, failed: true }), // by two tabs
  ]
  storage.setItem(outboxKey('ann@a.test'), JSON.stringify(queue))
  start()
  expect(useTextOutbox.getState().phase).toEqual({ m1: 'trust', m2: 'waiting', m3: 'reader', m4: 'failed' })
})

test('another tab with an earlier version finds the queue as it knows it', () => {
  const queue = [
    stored('m1', { held: { for: 'trust' }, omemoBlocked: true, error: 'Подтвердите' }),
    stored('m2', { held: { for: 'reader', away: true } }),
    stored('m3', { held: { for: 'reader' }, waits: 3, attempts: 2, wireAttempted: true }),
    stored('m4', { failed: true, omemoBlocked: true, wentPlain: true }),
  ]
  storage.setItem(outboxKey('ann@a.test'), JSON.stringify(queue))
  start().enqueue(text('m5'))
  const [first, ...others] = JSON.parse(storage.getItem(outboxKey('ann@a.test'))!) as object[]
  expect([{ ...first, heard: undefined }, ...others]).toEqual([...queue, stored('m5')])
})

test('a text waits for its first reader however long, and leaves with the first news of him', async () => {
  let isThere = false
  const transmit = vi.fn(() => (isThere ? Promise.resolve() : Promise.reject(new NoReadersYet('Нет ключей'))))
  start({ transmit })
  outbox.enqueue(text('m1'))
  await outbox.flush()
  await vi.advanceTimersByTimeAsync(3 * 3_600_000)
  expect(outbox.items()).toMatchObject([{ attempts: 0 }])
  expect(useTextOutbox.getState()).toMatchObject({ phase: { m1: 'reader' }, plaintextCandidates: { m1: true } })
  const tries = transmit.mock.calls.length
  await vi.advanceTimersByTimeAsync(120_000)
  expect(transmit).toHaveBeenCalledTimes(tries + 1)
  isThere = true
  outbox.wakeWaiting('bob@a.test')
  await vi.advanceTimersByTimeAsync(0)
  expect(outbox.items()).toEqual([])
})

test('what stands behind a text that waits for its reader says the same', async () => {
  start({ transmit: () => Promise.reject(new NoReadersYet('Нет ключей')) })
  outbox.enqueue(text('m1'))
  outbox.enqueue(text('m2'))
  await outbox.flush()
  expect(useTextOutbox.getState().phase).toEqual({ m1: 'reader', m2: 'reader' })
  state.online = false
  changed()
  expect(useTextOutbox.getState().phase).toEqual({ m1: 'waiting', m2: 'waiting' })
})

test('news that come during a try count for it', async () => {
  const transmit = vi.fn(() => Promise.resolve())
  transmit.mockImplementationOnce(() => {
    outbox.wakeWaiting('bob@a.test')
    return Promise.reject(new NoReadersYet('Нет ключей'))
  })
  start({ transmit })
  outbox.enqueue(text('m1'))
  await outbox.flush()
  expect(outbox.items()).toEqual([])
})

test('whoever sends in the clear while his text is tried once more gets it sent', async () => {
  let refuse = () => {}
  start({ transmit: () => new Promise((_, reject) => (refuse = () => reject(new NoReadersYet('Нет ключей')))) })
  outbox.enqueue(text('m1'))
  void outbox.flush()
  await vi.advanceTimersByTimeAsync(0)
  refuse()
  await vi.advanceTimersByTimeAsync(3000)
  const plain = outbox.sendWithoutOmemoOnce('m1', ({ id }) => Promise.resolve(void sent.push(id)))
  refuse()
  await plain
  expect(sent).toEqual(['m1'])
})

test('an account sees only its own queue, and a late success empties the right one', async () => {
  let done = () => {}
  start({ transmit: () => new Promise<void>((resolve) => (done = resolve)) })
  outbox.enqueue(text('m1'))
  void outbox.flush()
  await vi.advanceTimersByTimeAsync(0)
  state.account = 'eve@a.test'
  changed()
  expect(outbox.items()).toEqual([])
  done()
  await vi.advanceTimersByTimeAsync(0)
  expect(storage.getItem(outboxKey('ann@a.test'))).toBeNull()
})

test('a restart sends what waited once the line is back', async () => {
  storage.setItem(
    outboxKey('ann@a.test'),
    JSON.stringify([stored('m1', { attempts: 2 }), stored('m2', { failed: true }), { id: 5 }, null]),
  )
  state.online = false
  const bubbles: string[] = []
  start({ ensureBubble: (item) => bubbles.push(item.id) })
  expect(bubbles).toEqual(['m1', 'm2'])
  state.online = true
  changed()
  await vi.runAllTimersAsync()
  expect(sent).toEqual(['m1'])
  expect(outbox.items()).toMatchObject([{ id: 'm2', state: { is: 'failed' } }])
})

test('only a text that never reached the connection may go out in the clear, once', async () => {
  const errors = [new TextOmemoUnavailable('🔒')]
  start({ transmit: () => Promise.reject(errors[0]!) })
  outbox.enqueue(text('m1'))
  outbox.enqueue(text('m2', { replyTo: { id: 'x', body: '', from: 'bob@a.test' } }))
  outbox.enqueue(text('m3', { wireAttempted: true }))
  await outbox.flush()
  expect(useTextOutbox.getState().plaintextCandidates).toEqual({ m1: true })
  await expect(outbox.sendWithoutOmemoOnce('m2', () => Promise.resolve())).rejects.toThrow('больше не ждёт')
  await expect(outbox.sendWithoutOmemoOnce('m1', () => Promise.reject(new Error('down')))).rejects.toThrow('down')
  expect(useTextOutbox.getState()).toMatchObject({ phase: { m1: 'failed' }, plaintextCandidates: { m1: true } })
  const unconfirmed = outbox.sendWithoutOmemoOnce('m1', (_item, noteLeaving) => {
    noteLeaving()
    return Promise.reject(new Error('down'))
  })
  await expect(unconfirmed).rejects.toThrow('down')
  expect(outbox.rewrite('m1', 'другое')).toBe(false) // the other one may have it
  expect(useTextOutbox.getState().plaintextCandidates).toEqual({ m1: true })
  outbox.noteArrived('m1', 'eve@a.test')
  expect(outbox.has('m1')).toBe(true)
  outbox.noteArrived('m1', 'bob@a.test')
  expect(outbox.has('m1')).toBe(false)
})

test('while the keys stay closed texts wait however long, and leave once they open', async () => {
  let open = false
  start({
    transmit: ({ id }) => (open ? Promise.resolve(void sent.push(id)) : Promise.reject(new KeysNotLoaded('🔒'))),
  })
  outbox.enqueue(text('m1'))
  await outbox.flush()
  await vi.advanceTimersByTimeAsync(3 * 3_600_000)
  expect(useTextOutbox.getState().phase).toEqual({ m1: 'keys' })
  open = true
  outbox.resumeKeys()
  await vi.advanceTimersByTimeAsync(0)
  expect(sent).toEqual(['m1'])
})

test('the text pushed out by the 501st tells its bubble', () => {
  const failed = vi.fn()
  state.online = false
  start({ onFailed: failed })
  for (let i = 1; i <= 501; i++) outbox.enqueue(text(`m${i}`, { body: 'я'.repeat(i === 501 ? 60_001 : 1) }))
  expect(outbox.items()).toHaveLength(500)
  expect(outbox.items().at(-1)!.body).toHaveLength(60_000)
  expect(failed).toHaveBeenCalledExactlyOnceWith(expect.objectContaining({ id: 'm1' }))
})

test('a text that one tab sent stays gone, whatever a second tab had found and does later', async () => {
  let confirm = () => {}
  const first = start({
    transmit: async (item, mark) => {
      await mark(() => true)
      await new Promise<void>((resolve) => (confirm = resolve))
      sent.push(item.id)
    },
  })
  first.enqueue(text('m1'))
  void first.flush()
  await vi.advanceTimersByTimeAsync(0)

  const told: unknown[] = []
  const second = start({
    transmit: () => Promise.reject(new KeysElsewhere('Закройте другую вкладку')),
    onGone: (item, left) => told.push([item.id, left]),
  })
  await second.flush()
  confirm()
  await vi.advanceTimersByTimeAsync(0)
  second.enqueue(text('m2', { to: 'carol@a.test' }))
  await second.flush()
  expect(JSON.parse(storage.getItem(outboxKey('ann@a.test'))!)).toMatchObject([{ id: 'm2' }])
  second.lookElsewhere()
  expect(told).toEqual([['m1', true]])
  expect([first.ofAllTabs(), second.ofAllTabs()]).toMatchObject([[{ id: 'm2' }], [{ id: 'm2' }]])
  first.stop()
  second.stop()

  start()
  await outbox.flush()
  expect(sent).toEqual(['m1', 'm2'])
})

test('a tab that takes over sends what the other one left, in the order of writing', async () => {
  state.online = false
  const first = start()
  first.enqueue(text('m1'))
  let hasKeys = false
  const second = start({
    transmit: ({ id }) => {
      if (hasKeys) return Promise.resolve(void sent.push(id))
      hasKeys = true // the other tab was closed a moment ago
      void second.takeOver()
      return Promise.reject(new ConnectionChanged())
    },
  })
  first.enqueue(text('m2')) // while both are open
  first.stop()
  state.online = true
  second.enqueue(text('m3'))
  void second.flush()
  await vi.runAllTimersAsync()
  expect(sent).toEqual(['m1', 'm2', 'm3'])
})

test('an edit in one tab stays, whatever a second one notes about the text that it found', async () => {
  state.online = false
  const first = start()
  first.enqueue(text('m1'))
  const transmit = vi.fn(() => new Promise<void>(() => {})).mockRejectedValueOnce(new ConnectionChanged())
  const second = start({ transmit })
  first.rewrite('m1', 'два')
  state.online = true
  void second.flush()
  await vi.advanceTimersByTimeAsync(0)
  expect(first.ofAllTabs()).toMatchObject([{ body: 'два', error: new ConnectionChanged().message }])
  first.stop()
})

test('a text that is written in a tab without keys shows in the one that has them, and leaves there', async () => {
  const ensureBubble = vi.fn()
  const first = start({ ensureBubble })
  const told: unknown[] = []
  const second = start({
    transmit: () => Promise.reject(new KeysElsewhere(KEYS_ELSEWHERE)),
    onFailed: (item) => told.push(item),
    onGone: ({ id }, left) => told.push([id, left]),
  })
  second.enqueue(text('m1'))
  await second.flush()
  second.rewrite('m1', 'два')
  first.lookElsewhere()
  await first.flush()
  second.lookElsewhere([text('m1', { wireAttempted: true })]) // a busy tab hears of it once it is over
  expect(ensureBubble).toHaveBeenCalledExactlyOnceWith(expect.objectContaining({ id: 'm1', body: 'два' }))
  expect([sent, told]).toEqual([['m1'], [['m1', true]]])
  first.stop()
})

test('a text that no other tab finds says that the keys are there, and goes once that tab is closed', async () => {
  let hasKeys = false
  vi.spyOn(storage, 'setItem').mockImplementation(() => {
    throw new Error('full')
  })
  start({
    transmit: ({ id }) =>
      hasKeys ? Promise.resolve(void sent.push(id)) : Promise.reject(new KeysElsewhere(KEYS_ELSEWHERE)),
  })
  outbox.enqueue(text('m1'))
  await outbox.flush()
  expect(outbox.items()).toMatchObject([{ state: { is: 'failed' } }])
  hasKeys = true
  await outbox.takeOver()
  expect(sent).toEqual(['m1'])
})

test('a text that no disk took is still there when the keys come', async () => {
  let hasKeys = false
  vi.spyOn(storage, 'setItem').mockImplementation(() => {
    throw new Error('full')
  })
  start({
    database: { change: () => Promise.reject(new Error('silent')) },
    transmit: (item) => (hasKeys ? Promise.resolve(void sent.push(item.id)) : Promise.reject(new KeysNotLoaded('…'))),
  })
  outbox.enqueue(text('m1'))
  await outbox.flush()
  hasKeys = true
  await outbox.takeOver()
  expect(sent).toEqual(['m1'])
})

/** What an earlier run left, and a database that answers when told to. */
function killedRun([localNumber, storedNumber]: readonly [number, number]) {
  storage.setItem(outboxKey('ann@a.test'), JSON.stringify([stored('m1'), stored('m2')]))
  storage.setItem('tremzor.textOutboxNumber.ann@a.test', String(localNumber))
  let answer = () => {}
  const answered = new Promise<void>((resolve) => (answer = resolve))
  let copy: unknown = { number: storedNumber, items: [stored('m2'), stored('m3')], left: ['m1'] }
  const database = {
    change: async (_key: string, change: (stored: unknown) => unknown) => {
      await answered
      copy = change(copy) ?? copy
    },
  }
  return { answer, database, stored: () => copy }
}

test.each([
  { newer: 'database', numbers: [4, 5], waiting: ['m2', 'm3', 'm4'], gone: [['m1', true]] },
  { newer: 'local storage', numbers: [5, 5], waiting: ['m1', 'm2', 'm4'], gone: [] },
] as const)('after a kill the newer copy counts: the $newer', async ({ numbers, waiting, gone }) => {
  const { answer, database } = killedRun(numbers)
  const told: unknown[] = []
  start({ database, onGone: (item, left) => told.push([item.id, left]) })
  outbox.enqueue(text('m4'))
  void outbox.flush()
  await vi.advanceTimersByTimeAsync(100)
  expect(sent).toEqual([])
  answer()
  await vi.runAllTimersAsync()
  expect(sent).toEqual(waiting)
  expect(told).toEqual(gone)
})

test('whoever signed out before the database answered finds nothing queued later', async () => {
  const { answer, stored, database } = killedRun([4, 5])
  start({ database })
  outbox.clear()
  answer()
  await vi.runAllTimersAsync()
  expect(outbox.items()).toEqual([])
  expect(stored()).toMatchObject({ items: [] })
})

test('a text leaves once the database has it, and also when the database fails', async () => {
  let fail = () => {}
  const change = vi.fn(() => new Promise<void>((_, reject) => (fail = () => reject(new Error('full')))))
  start({ database: { change: change.mockResolvedValueOnce() } })
  outbox.enqueue(text('m1'))
  void outbox.flush()
  await vi.advanceTimersByTimeAsync(1000)
  expect(sent).toEqual([])
  fail()
  await vi.runAllTimersAsync()
  expect(sent).toEqual(['m1'])
})
