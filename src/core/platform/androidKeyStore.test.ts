import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { toBase64 } from '@/core/bytes'
import { omemoLoad, omemoSave } from '@/core/platform/androidKeyStore'

const key = (length: number, first = 5) => toBase64(new Uint8Array(length).fill(first))
const snapshot = { __seq: 3, deviceId: 7, identityKeyPair: { pubKey: key(33), privKey: key(32) }, sessions: { a: [1] } }

let answer: unknown
const store = { load: vi.fn(() => Promise.resolve(answer)), save: vi.fn(() => Promise.resolve(answer)) }

const runtime = { platform: 'android', plugins: { OmemoStore: store }, logsCalls: true }

beforeEach(() => {
  vi.clearAllMocks()
  vi.stubGlobal('window', { tremzorNative: runtime })
})
afterEach(() => vi.unstubAllGlobals())

test('keys go to the account in its one spelling, and no call is printed', async () => {
  answer = { ok: true, bytes: 9, path: 'keys/1' }
  expect(await omemoSave(' Alice@A.test ', snapshot)).toEqual({ ok: true, bytes: 9, path: 'keys/1' })
  expect(store.save).toHaveBeenCalledWith({ account: 'alice@a.test', snapshot })
  expect(runtime.logsCalls).toBe(false)
  answer = { ok: true, snapshot }
  expect(await omemoLoad('alice@a.test')).toEqual({ ok: true, snapshot })
})

test.each([
  { ...snapshot, deviceId: 0 },
  { ...snapshot, __seq: 1.5 },
  { ...snapshot, sessions: { a: Infinity } },
  { ...snapshot, sessions: { a: undefined } },
  { ...snapshot, identityKeyPair: { pubKey: key(33, 6), privKey: key(32) } },
  { ...snapshot, identityKeyPair: { pubKey: key(32), privKey: `${key(32)}\n` } },
])('a damaged key state never reaches the store: %j', async (damaged) => {
  expect(await omemoSave('a@a.test', damaged)).toEqual({ ok: false, error: 'OMEMO_INVALID_SNAPSHOT' })
  expect(store.save).not.toHaveBeenCalled()
})

test.each([
  ['a b@a.test', { ok: true, snapshot: null }, 'OMEMO_INVALID_ACCOUNT'],
  ['a@a.test', 'fine', 'OMEMO_INVALID_RESPONSE'],
  ['a@a.test', { ok: true }, 'OMEMO_INVALID_RESPONSE'],
  ['a@a.test', { ok: true, snapshot: {} }, 'OMEMO_INVALID_RESPONSE'],
  ['a@a.test', { ok: false, error: 'OMEMO_STORE_DAMAGED' }, 'OMEMO_STORE_DAMAGED'],
  ['a@a.test', { ok: false, error: 'a key: 123' }, 'OMEMO_NATIVE_ERROR'],
])('loading for %j with the answer %j gives %s', async (account, given, error) => {
  answer = given
  expect(await omemoLoad(account)).toEqual({ ok: false, snapshot: null, error })
})

test('a negative size is no answer, a failing call has its own code', async () => {
  answer = { ok: true, bytes: -1 }
  expect(await omemoSave('a@a.test', snapshot)).toEqual({ ok: false, error: 'OMEMO_INVALID_RESPONSE' })
  store.save.mockRejectedValueOnce(new Error('gone'))
  expect(await omemoSave('a@a.test', snapshot)).toEqual({ ok: false, error: 'OMEMO_NATIVE_SAVE_FAILED' })
})
