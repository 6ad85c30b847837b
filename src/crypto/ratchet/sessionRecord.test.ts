import { expect, test } from 'vitest'
import { fromBinaryString, toBinaryString, type Bytes } from '@/core/bytes'
import { BaseKeyOwner, ChainKind, SessionRecord, type SessionState } from './sessionRecord'
import { deserializeRecord, serializeRecord } from './sessionRecordText'

const key = (seed: number): Bytes => Uint8Array.from({ length: 33 }, (_, at) => (at === 0 ? 5 : (seed + at * 51) & 255))

/** −1: open. */
const sessionClosedAt = (closed: number, seed = closed + 2): SessionState => ({
  registrationId: 0,
  protocolVersion: 'eu.siacs.conversations.axolotl',
  currentRatchet: {
    rootKey: key(1),
    lastRemoteEphemeralKey: key(2),
    previousCounter: 3,
    ephemeralKeyPair: { pubKey: key(3), privKey: key(4) },
  },
  indexInfo: { baseKey: key(seed), baseKeyType: BaseKeyOwner.OURS, closed, remoteIdentityKey: key(5) },
  oldRatchetList: [],
  pendingPreKey: undefined,
  chains: new Map(),
})

const recordOf = (...sessions: SessionState[]) =>
  new SessionRecord(new Map(sessions.map((session) => [toBinaryString(session.indexInfo.baseKey), session])))

const closedTimes = (record: SessionRecord) => record.getSessions().map(({ indexInfo }) => indexInfo.closed)

test('closed sessions come by age, the open one last', () => {
  const record = recordOf(...[300, -1, 100, 200].map((closed) => sessionClosedAt(closed)))
  expect(closedTimes(record)).toEqual([100, 200, 300, -1])
  expect(record.hasOpenSession()).toBe(true)
})

test('a record keeps 40 sessions and a session 10 old chains, the newest of each', () => {
  const record = recordOf(...Array.from({ length: 44 }, (_, at) => sessionClosedAt(at)))
  const open = sessionClosedAt(-1, 200)
  const chain = { chainType: ChainKind.RECEIVING, chainKey: { counter: 0 }, messageKeys: new Map() }
  for (let at = 0; at < 12; at++) {
    open.oldRatchetList.push({ added: 50 - at, ephemeralKey: key(100 + at) })
    open.chains.set(toBinaryString(key(100 + at)), chain)
  }
  record.updateSessionState(open)
  expect(closedTimes(record)).toEqual([...Array.from({ length: 39 }, (_, at) => at + 5), -1])
  expect(open.oldRatchetList.map(({ added }) => added)).toEqual([50, 49, 48, 47, 46, 45, 44, 43, 42, 41])
  expect([...open.chains.keys()]).toEqual(open.oldRatchetList.map((old) => toBinaryString(old.ephemeralKey)))
})

test('a friend’s places that passed by leave few keys behind, and texts that wait keep theirs', () => {
  const skipping = (closed: number, more: Partial<SessionState> = {}): SessionState => {
    const messageKeys = new Map(Array.from({ length: 900 }, (_, counter) => [counter, key(counter)]))
    const chain = { chainType: ChainKind.RECEIVING, chainKey: { counter: 900 }, messageKeys }
    return {
      ...sessionClosedAt(closed, Math.floor(closed / 3_600_000) % 200),
      chains: new Map([['their', chain]]),
      ...more,
    }
  }
  const hoursAgo = (hours: number) => Date.now() - hours * 3_600_000
  const sessions = [
    ...[500, 400, 30, 20].map((hours) => skipping(hoursAgo(hours))),
    skipping(hoursAgo(10), { begunInPassing: 1 }),
  ]
  const record = recordOf(...sessions)
  record.updateSessionState(sessionClosedAt(-1, 250))
  expect(sessions.map(({ chains }) => chains.get('their')!.messageKeys.size)).toEqual([0, 0, 900, 900, 20])
})

test('the stored form gives every byte back, and chains lie beside the fields', () => {
  const session = sessionClosedAt(-1)
  session.pendingPreKey = { signedKeyId: 0, baseKey: key(9), preKeyId: undefined }
  session.oldRatchetList = [{ added: 7, ephemeralKey: key(8) }]
  session.chains.set(toBinaryString(key(3)), {
    chainType: ChainKind.SENDING,
    chainKey: { counter: 4, key: fromBinaryString('\0\xff') },
    messageKeys: new Map([[2, key(6)]]),
  })
  const text = serializeRecord(recordOf(session))
  expect(deserializeRecord(text).sessions).toEqual(recordOf(session).sessions)
  const stored = JSON.parse(text) as { version: string; sessions: Record<string, Record<string, unknown>> }
  expect(stored.version).toBe('v2')
  expect(stored.sessions[toBinaryString(key(1))]![toBinaryString(key(3))]).toEqual({
    chainType: 1,
    chainKey: { counter: 4, key: '\0\xff' },
    messageKeys: { 2: toBinaryString(key(6)) },
  })
})

test('older stored forms are brought up to date; a broken session does not take the others with it', () => {
  const fields = { currentRatchet: {}, indexInfo: { closed: 5 } }
  const read = (stored: object) => [...deserializeRecord(JSON.stringify(stored)).sessions.values()]

  const [first, second] = read({
    version: 'v1',
    registrationId: 12,
    sessions: { a: fields, b: { ...fields, registrationId: 7 }, broken: { indexInfo: {} } },
  })
  expect([first!.registrationId, second!.registrationId]).toEqual([12, 7])
  expect(first!.protocolVersion).toBe('eu.siacs.conversations.axolotl')
  expect(read({ sessions: { a: { currentRatchet: {}, indexInfo: {} } } })[0]!.indexInfo.closed).toBe(0)

  expect(() => read({ version: 'v3', sessions: {} })).toThrow('Error migrating SessionRecord')
  expect(() => read({ sessions: [] })).toThrow('Error deserializing SessionRecord')
})
