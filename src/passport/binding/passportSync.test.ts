import { expect, it, vi } from 'vitest'
import type { PassportContext } from '@/passport/binding/passportContext'
import { parseSnapshot } from '@/passport/binding/passportSnapshot'
import { createPassportSync, type SyncDependencies } from '@/passport/binding/passportSync'
import { normalizeRelayUrl } from '@/passport/binding/relayAddress'
import type { BindAnswer } from '@/passport/binding/relayRequests'

const request = { code: 'bind_000000000000000000000000', at: 0, relay: 'https://a.test' }

/** A passport with a made-up relay, whose answers the test gives, and a clock. */
function passport() {
  let context: PassportContext = { owner: 'anna@a.test', relay: 'https://a.test', token: '', request }
  let time = 0
  const listeners = new Set<() => void>()
  const change = (next: Partial<PassportContext>) => {
    context = { ...context, ...next }
    for (const listener of listeners) listener()
  }
  const states: string[] = []
  const answers: ((answer: BindAnswer) => void)[] = []
  const done: string[] = []
  const deps: SyncDependencies = {
    read: () => context,
    subscribe: (listener) => {
      listeners.add(listener)
      return () => void listeners.delete(listener)
    },
    configured: Boolean,
    fetch: vi.fn(() => Promise.resolve(parseSnapshot({}))),
    poll: () => new Promise((answer) => answers.push(answer)),
    saveToken: (token) => change({ token }),
    saveSnapshot: () => done.push('snapshot'),
    forget: () => change({ token: '' }),
    setHandle: (handle) => done.push(handle),
    cancelBind: () => change({ request: null }),
    state: (state) => states.push(state),
    bound: () => done.push('bound'),
    now: () => time,
  }
  return { sync: createPassportSync(deps), deps, change, states, answers, done, later: (ms: number) => (time += ms) }
}

const confirmed: BindAnswer = { status: 'confirmed', token: 't', telegram: { id: 42, username: '' } }

it('a confirmed code binds the account and brings what the bots know', async () => {
  const { sync, deps, states, answers, done } = passport()
  const polling = sync.poll()
  answers[0]!(confirmed)
  await polling
  await sync.poll()
  expect(done).toEqual(['42', 'bound', 'snapshot'])
  expect(states).toEqual(['waiting', 'confirmed'])
  expect(deps.read()).toMatchObject({ token: 't', request: null })
})

it.each<[string, Partial<PassportContext>]>([
  ['account', { owner: 'boris@a.test' }],
  ['relay', { relay: 'https://b.test' }],
  ['request', { request: null }],
])('an answer is dropped when the %s is another one by then', async (_what, next) => {
  const { sync, change, answers, done, deps } = passport()
  const polling = sync.poll()
  change(next)
  answers[0]!(confirmed)
  await polling
  expect(done).toEqual([])
  expect(deps.read().token).toBe('')
})

it('a relay that is down stays "offline" through further tries, and an old code expires', async () => {
  const { sync, states, answers, later } = passport()
  for (let attempt = 0; attempt < 2; attempt++) {
    const polling = sync.poll()
    answers[attempt]!({ status: 'offline', error: '' })
    await polling
  }
  later(900_001)
  await sync.poll()
  expect(states).toEqual(['waiting', 'offline', 'offline', 'expired'])
  expect(answers).toHaveLength(2)
})

it.each([
  [' https://relay.test// ', 'https://relay.test'],
  ['http://localhost:8080/a/', 'http://localhost:8080/a'],
  ['http://127.0.0.1', 'http://127.0.0.1'],
  ['http://relay.test', null],
  ['http://localhost.evil.test', null],
  ['https:///', null],
  ['', null],
])('relay %j', (text, address) => {
  expect(normalizeRelayUrl(text)).toBe(address)
})

it('takes from a relay only what can be shown', () => {
  const stats = Array.from({ length: 30 }, (_, index) => ({ label: index === 2 ? '' : `l${index}`, value: 1500 }))
  const snapshot = parseSnapshot({
    telegram: { id: '42' },
    services: { vpn: { stats, items: 'x', title: true }, VPN: {}, v: {}, constructor: { stats: [null] }, 'vpn-2': 5 },
  })!
  expect([...snapshot.services.keys()]).toEqual(['vpn', 'constructor'])
  expect(snapshot.telegram).toEqual({ id: 42, username: '' })
  const vpn = snapshot.services.get('vpn')!
  expect(vpn.title).toBe('vpn')
  expect(vpn.stats).toHaveLength(23)
  expect(vpn.stats[0]).toEqual({ label: 'l0', value: '1500' })
  for (const odd of [null, 'x', 5]) expect(parseSnapshot(odd)).toBeNull()
})
