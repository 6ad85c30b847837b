import { expect, onTestFinished, test, vi } from 'vitest'
import { fromBase64, toBase64 } from '@/core/bytes'
import { payloadTexts, sealOmemoPayload } from '@/crypto/payload/omemoPayload'
import { legacyOmemoProfile } from '@/crypto/ratchet/legacyProfile'
import { fingerprintOfIdentityKey } from '@/crypto/trust/fingerprint'
import type { WorkerRequest } from './protocol'
import { testDevice, type TestDevice } from '@/crypto/testing/workerDevice'

const snapshotOf = (device: Awaited<ReturnType<typeof testDevice>>) => device.ask({ op: 'dumpSnapshot' })

test('a new device gets an identity and 20 one-time prekeys; a used one is replaced by a new id', async () => {
  const anna = await testDevice('anna@example.test')
  const boris = await testDevice('boris@example.test')
  const ids = (first: number, last: number) => Array.from({ length: last - first + 1 }, (_, at) => first + at)
  expect(await snapshotOf(anna)).toMatchObject({
    signedPreKeyId: 1,
    preKeyIds: ids(1, 20),
    nextPreKeyId: 21,
    'prekey:20': { pubKey: expect.any(String) },
  })

  await boris.greet(anna, 2)
  const hello = await boris.write(anna, 'hello')
  expect(await anna.read(boris, hello)).toBe('hello')
  expect(await snapshotOf(anna)).not.toHaveProperty('prekey:3')
  const { preKeys } = await anna.ask({ op: 'getPublicBundle' })
  expect(preKeys.map(({ id }) => id)).toEqual([1, 2, ...ids(4, 21)])
})

test('senders that chose the same one-time prekey are all read, for two months, and none of them twice', async () => {
  const anna = await testDevice('anna@example.test')
  const [boris, clara, late] = [
    await testDevice('boris@example.test'),
    await testDevice('clara@example.test'),
    await testDevice('dora@example.test'),
  ]
  for (const sender of [boris, clara, late]) await sender.greet(anna, 0)
  const first = await boris.write(anna, 'first')
  await anna.read(boris, first)
  await anna.ask({ op: 'getPublicBundle' })
  expect(await anna.read(clara, await clara.write(anna, 'second'))).toBe('second')

  const before = await snapshotOf(anna)
  const again = anna.ask({ op: 'decryptPreKeyFresh', jid: boris.jid, deviceId: boris.deviceId, bodyB64: first.body })
  await expect(again).rejects.toThrow('Bad MAC')
  // The curve ignores a key's top bit, and no MAC covers the base key.
  const exchange = legacyOmemoProfile.parseKeyExchange(fromBase64(first.body))
  const baseKey = exchange.baseKey.map((byte, place) => (place === 32 ? byte ^ 0x80 : byte))
  const disguised = toBase64(legacyOmemoProfile.encodeKeyExchange({ ...exchange, baseKey }))
  await expect(anna.read(boris, { ...first, body: disguised })).rejects.toThrow('Bad MAC')
  vi.setSystemTime(Date.now() + 61 * 24 * 60 * 60 * 1000)
  onTestFinished(() => void vi.useRealTimers())
  await expect(anna.read(late, await late.write(anna, 'third'))).rejects.toThrow('Bad MAC')
  expect(await snapshotOf(anna)).toEqual(before)
  await anna.ask({ op: 'getPublicBundle' })
  expect(await snapshotOf(anna)).not.toHaveProperty('spentPreKey:1')
})

test('another key than the known one opens nothing in the name of a device, and leaves the true one its place', async () => {
  const anna = await testDevice('anna@example.test')
  const boris = await testDevice('boris@example.test')
  const thief = await testDevice('boris@example.test')
  for (const sender of [boris, thief]) await sender.greet(anna, 0)
  const { identityKeyB64 } = await boris.ask({ op: 'getPublicBundle' })
  const before = await snapshotOf(anna)
  const read = async (sender: TestDevice, op: 'decryptKey' | 'decryptPreKeyFresh') => {
    const { body, prekey } = await sender.write(anna, 'card number')
    const knownFingerprint = fingerprintOfIdentityKey(fromBase64(identityKeyB64))!
    return anna.ask({ op, jid: boris.jid, deviceId: boris.deviceId, bodyB64: body, prekey, knownFingerprint })
  }
  await expect(read(thief, 'decryptKey')).rejects.toThrow('Unknown identity key')
  await expect(read(thief, 'decryptPreKeyFresh')).rejects.toThrow('Unknown identity key')
  expect(await snapshotOf(anna)).toEqual(before)
  expect(atob(await read(boris, 'decryptKey'))).toBe('card number')
})

test('prekey ids continue after the largest known one, and stored prekeys stay', async () => {
  const old = await snapshotOf(await testDevice('anna@example.test'))
  const some = { ...old, preKeyIds: [5, 9], nextPreKeyId: undefined, registrationId: 0 }
  const snapshot = await snapshotOf(await testDevice('anna@example.test', some))
  expect((snapshot.preKeyIds as number[]).slice(0, 3)).toEqual([5, 9, 10])
  expect(snapshot.identityKeyPair).toEqual(old.identityKeyPair)
})

test('a payload opens with its key, which is kept; any failure gives the key back', async () => {
  const anna = await testDevice('anna@example.test')
  const boris = await testDevice('boris@example.test')
  await boris.greet(anna, 0)
  const { keyB64, ...payload } = payloadTexts(await sealOmemoPayload('text'))
  const { body: bodyB64, prekey } = await boris.write(anna, atob(keyB64))
  const open = (change: object) => {
    const { jid, deviceId } = boris
    const whole = { ...payload, hash: 'v2:1', ...change }
    return anna.ask({ op: 'decryptPayload', jid, deviceId, bodyB64, prekey, fresh: false, payload: whole })
  }

  const before = await snapshotOf(anna)
  await expect(open({ payloadB64: btoa('else') })).rejects.toThrow('OperationError')
  expect(await snapshotOf(anna)).toEqual(before)

  expect(await open({})).toEqual({ text: 'text', keyB64 })
  expect(await anna.ask({ op: 'getCachedPayloadKey', hash: 'v2:1' })).toEqual({ keyB64 })
  expect(await anna.ask({ op: 'getCachedPayloadKey', hash: 'toString' })).toBeNull()
})

test('a key exchange on a fresh session replaces the old ones only when it opens', async () => {
  const anna = await testDevice('anna@example.test')
  const boris = await testDevice('boris@example.test')
  await boris.greet(anna, 0)
  const first = await boris.write(anna, 'first')
  await anna.read(boris, first)
  const { jid, deviceId } = boris
  const openFresh = (bodyB64: string) => anna.ask({ op: 'decryptPreKeyFresh', jid, deviceId, bodyB64 })

  const before = await snapshotOf(anna)
  await expect(openFresh(first.body)).rejects.toThrow('Bad MAC') // its one-time prekey is gone
  expect(await snapshotOf(anna)).toEqual(before)
  await boris.greet(anna, 1)
  expect(atob(await openFresh((await boris.write(anna, 'second')).body))).toBe('second')
})

test('the cache holds 8000 keys; the first ones go first, and writing one again does not move it', async () => {
  const order = Array.from({ length: 8000 }, (_, at) => `v2:${at}`)
  const keycache = Object.fromEntries(order.map((address) => [address, 'old']))
  const anna = await testDevice('anna@example.test', { keycache, keycacheOrder: order })
  await anna.ask({ op: 'putCachedPayloadKey', hash: 'v2:0', keyB64: 'new' })
  expect(await anna.ask({ op: 'getCachedPayloadKey', hash: 'v2:0' })).toEqual({ keyB64: 'new' })
  await anna.ask({ op: 'putCachedPayloadKey', hash: 'v2:8000', keyB64: 'new' })
  const after = await snapshotOf(anna)
  expect(after.keycacheOrder).toEqual([...order.slice(1), 'v2:8000'])
  expect(Object.keys(after.keycache as object)).toHaveLength(8000)
})

test('texts of others don’t push the keys of own ones out of the cache', async () => {
  const order = Array.from({ length: 8000 }, (_, at) => `v2:${at}`)
  const keycache = Object.fromEntries(order.map((address, at) => [address, at < 3 ? 'own' : 'key#digest']))
  const anna = await testDevice('anna@example.test', { keycache, keycacheOrder: order })
  await anna.ask({ op: 'putCachedPayloadKey', hash: 'v2:8000', keyB64: 'new' })
  expect((await snapshotOf(anna)).keycacheOrder).toEqual([...order.filter((address) => address !== 'v2:3'), 'v2:8000'])
})

test('a device keeps the identity key that it was first seen with', async () => {
  const anna = await testDevice('anna@example.test')
  const boris = await testDevice('boris@example.test')
  const { jid, deviceId } = boris
  await anna.greet(boris, 0)
  const bundle = await (await testDevice(jid)).bundle(0)
  const replace = { op: 'processPreKey', jid, deviceId, bundle } as const
  await expect(anna.ask({ ...replace, refresh: true })).rejects.toThrow('Error: Identity key changed')
  const before = await snapshotOf(anna)
  await anna.ask({ ...replace, refresh: false }) // the open session is enough
  expect(await snapshotOf(anna)).toEqual(before)
  await anna.ask({ op: 'removeSession', jid, deviceId })
  await expect(anna.ask({ ...replace, refresh: false })).rejects.toThrow(
    'processPreKey failed: Identity key changed (first: Identity key changed)',
  )
})

test('pinned identities are those of the exact JID', async () => {
  const pins = { 'identity:a@b.12': 'x', 'identity:a@b.c.5': 'y', 'identity:a@b.007': 'z', 'devices:a@b': [1] }
  const anna = await testDevice('anna@example.test', pins)
  expect(await anna.ask({ op: 'getPinnedIdentities', jid: 'a@b' })).toEqual([{ deviceId: 12, identityKeyB64: 'x' }])
  expect(await snapshotOf(anna)).not.toHaveProperty('devices:a@b')
})

test('failures come as name and message', async () => {
  const anna = await testDevice('anna@example.test')
  const device = { jid: 'boris@example.test', deviceId: 7 }
  const cases: [WorkerRequest, string][] = [
    [{ op: 'toString' } as unknown as WorkerRequest, 'unknown op'],
    [{ op: 'encryptKey', ...device, keyB64: '' }, "Error: Can't encrypt: no record for boris@example.test.7"],
    [
      { op: 'decryptKey', ...device, bodyB64: btoa('3'), prekey: false },
      'Error: No record for device boris@example.test.7',
    ],
  ]
  for (const [request, error] of cases) await expect(anna.ask(request)).rejects.toThrow(new Error(error))
})
