import { expect, onTestFinished, test, vi } from 'vitest'
import { payloadTexts, sealOmemoPayload } from '@/crypto/payload/omemoPayload'
import { withoutSendingChains } from '@/crypto/ratchet/withoutSendingChains'
import { testDevice, type TestDevice } from '@/crypto/testing/workerDevice'
import type { DeviceRef } from '@/crypto/worker/protocol'

/** Seals as the manager does: whatever session is missing begins first. `passing`: nobody stores it. */
async function seals(sender: TestDevice, reader: TestDevice, text: string, passing = false) {
  const device = { jid: reader.jid, deviceId: reader.deviceId }
  const missing = await sender.ask({ op: 'missingSession', ...device, passing })
  const bundle = missing && (await reader.bundle(0))
  if (bundle) await sender.ask({ op: 'processPreKey', ...device, bundle, refresh: missing === 'next', passing })
  return sender.ask({ op: 'encryptKey', ...device, keyB64: btoa(text), passing })
}

async function friends() {
  const [anna, boris] = [await testDevice('anna@example.test'), await testDevice('boris@example.test')]
  await boris.read(anna, await seals(anna, boris, 'hello'))
  return [anna, boris] as const
}

test('texts are read after a night of places that nobody stored, and so is the next place', async () => {
  const [anna, boris] = await friends()
  await anna.read(boris, await seals(boris, anna, 'hello'))
  const first = await seals(anna, boris, 'first')
  for (let n = 0; n < 1100; n++) await seals(anna, boris, 'place', true)
  const last = await seals(anna, boris, 'last')
  expect([first.prekey, last.prekey]).toEqual([false, false]) // one session for all texts
  const waited = await seals(boris, anna, 'waited')
  expect(await boris.read(anna, await seals(anna, boris, 'here', true))).toBe('here')
  expect(await boris.read(anna, last)).toBe('last')
  expect(await boris.read(anna, first)).toBe('first')
  expect(await anna.read(boris, waited)).toBe('waited')
  expect(await anna.read(boris, await seals(boris, anna, 'answer'))).toBe('answer')
  expect(await boris.read(anna, await seals(anna, boris, 'after'))).toBe('after')
})

test('of many texts the last one can be read first', async () => {
  const [anna, boris] = await friends()
  const texts = []
  for (let n = 0; n < 1100; n++) texts.push(await seals(anna, boris, `${n}`))
  expect(await boris.read(anna, texts.at(-1)!)).toBe('1099')
  for (const n of [0, 1, 898, 899, 1000]) expect(await boris.read(anna, texts[n]!)).toBe(`${n}`)
})

test('who looks on for weeks and never answers can go on reading, and can then answer', async () => {
  const [anna, boris] = await friends()
  for (let n = 0; n < 100; n++) await seals(anna, boris, '', true)
  const device = { jid: boris.jid, deviceId: boris.deviceId }
  for (let session = 0; session < 50; session++) {
    await anna.ask({ op: 'processPreKey', ...device, bundle: await boris.bundle(0), refresh: true, passing: true })
    for (const place of ['here', 'there', 'gone'])
      expect(await boris.read(anna, await seals(anna, boris, place, true))).toBe(place)
  }
  expect(await boris.read(anna, await seals(anna, boris, 'text'))).toBe('text')
  expect(await anna.read(boris, await seals(boris, anna, 'answer'))).toBe('answer')
  expect((await seals(anna, boris, 'text')).prekey).toBe(false)
})

test('sessions that begin before an answer don’t share a one-time key, which other programs delete at once', async () => {
  const [anna, boris] = [await testDevice('anna@example.test'), await testDevice('boris@example.test')]
  const keys = await boris.bundle(0)
  const texts = []
  for (let n = 0; n < 2; n++) {
    await anna.ask({ op: 'processPreKey', jid: boris.jid, deviceId: boris.deviceId, bundle: keys, refresh: true })
    texts.push(await anna.write(boris, `${n}`))
  }
  await boris.read(anna, texts[0]!)
  const { [`spentPreKey:${keys.preKey!.keyId}`]: _deleted, ...kept } = await boris.ask({ op: 'dumpSnapshot' })
  await boris.ask({ op: 'loadSnapshot', snapshot: kept })
  expect(await boris.read(anna, texts[1]!)).toBe('1')
})

test('a restored backup opens what its device wrote since, long after others used up the one-time keys', async () => {
  vi.useFakeTimers({ toFake: ['Date'] })
  onTestFinished(() => void vi.useRealTimers())
  const [boris, first] = [await testDevice('boris@example.test'), await testDevice('anna@example.test')]
  let anna = first
  await seals(anna, anna, 'first')
  for (let restores = 0; restores < 2; restores++) {
    await boris.greet(anna, 0)
    await anna.read(boris, await boris.write(anna, 'hello'))
    vi.setSystemTime(Date.now() + 20 * 86_400_000)
    await anna.ask({ op: 'ensureIdentity' })
    await seals(anna, anna, 'before')
    const backup = await anna.ask({ op: 'dumpSnapshot' })
    const since = [await seals(anna, anna, 'one'), await seals(anna, anna, 'two')]
    anna = await testDevice(anna.jid, withoutSendingChains(backup))
    expect(await anna.read(anna, since[1]!)).toBe('two')
    expect(await anna.read(anna, since[0]!)).toBe('one')
  }
})

test('what came late in an earlier session doesn’t bring back one for places that was forgotten since', async () => {
  const [anna, boris] = await friends()
  const device = { jid: boris.jid, deviceId: boris.deviceId }
  const { keyB64, ivB64, payloadB64 } = payloadTexts(await sealOmemoPayload('here'))
  const shows = async (places: number) => {
    for (let n = 1; n < places; n++) await seals(anna, boris, '', true)
    const { body: bodyB64, prekey } = await seals(anna, boris, atob(keyB64), true)
    const payload = { ivB64, payloadB64, passing: true }
    const sender = { jid: anna.jid, deviceId: anna.deviceId }
    return (await boris.ask({ op: 'decryptPayload', ...sender, bodyB64, prekey, payload, fresh: false })).text
  }
  await anna.read(boris, await seals(boris, anna, 'hello'))
  await shows(30)
  await boris.read(anna, await seals(anna, boris, 'text'))
  const late = await seals(boris, anna, 'late')
  await boris.greet(anna, 0)
  await anna.read(boris, await seals(boris, anna, 'next'))
  for (let session = 0; session < 6; session++) {
    await shows(25)
    await anna.ask({ op: 'processPreKey', ...device, bundle: await boris.bundle(0), refresh: true, passing: true })
  }
  await anna.read(boris, late)
  expect(await shows(30)).toBe('here')
})

test('a restored backup also opens what its device wrote while it read its own words again', async () => {
  const anna = await testDevice('anna@example.test')
  const backup = withoutSendingChains(await anna.ask({ op: 'dumpSnapshot' }))
  await anna.read(anna, await seals(anna, anna, 'read once'), Date.now())
  // Sealing a text begins a session only where none is open.
  const { jid, deviceId } = anna
  await anna.ask({ op: 'processPreKey', jid, deviceId, bundle: await anna.bundle(), refresh: false })
  const text = await anna.write(anna, 'text')
  const restored = await testDevice(jid, backup)
  expect(await restored.read(restored, text)).toBe('text')
})

test('a device that reads its own words while it seals the next ones has a session for them, which a backup can read', async () => {
  const anna = await testDevice('anna@example.test')
  const backup = withoutSendingChains(await anna.ask({ op: 'dumpSnapshot' }))
  const first = await seals(anna, anna, 'first')
  const { jid, deviceId } = anna
  expect(await anna.ask({ op: 'missingSession', jid, deviceId, passing: false })).toBeNull()
  await anna.read(anna, first)
  const next = await anna.write(anna, 'next')
  const restored = await testDevice(jid, backup)
  expect(await restored.read(restored, next)).toBe('next')
  expect(await restored.read(restored, first)).toBe('first')
})

/** Anna shows her place for weeks. Boris looks at it for a moment where `looks` says so, once for each 900 places. */
async function afterWeeksOfPlaces(
  looks: (session: number) => boolean,
  firstLook?: (anna: TestDevice, boris: TestDevice) => Promise<void>,
) {
  vi.useFakeTimers({ toFake: ['Date'] })
  onTestFinished(() => void vi.useRealTimers())
  const [anna, boris] = await friends()
  await anna.read(boris, await seals(boris, anna, 'hello'))
  const [sender, reader] = [anna, boris].map(({ jid, deviceId }) => ({ jid, deviceId })) as [DeviceRef, DeviceRef]
  const { keyB64, ivB64, payloadB64 } = payloadTexts(await sealOmemoPayload('here'))
  const place = () => anna.ask({ op: 'encryptKey', ...reader, keyB64, passing: true })
  for (let n = 0; n < 25; n++) await seals(anna, boris, '', true)
  for (let session = 0; session < 45; session++) {
    vi.setSystemTime(Date.now() + 900 * 15_000)
    await anna.ask({ op: 'processPreKey', ...reader, bundle: await boris.bundle(0), refresh: true, passing: true })
    for (let n = 0; n < 3; n++) await place()
    const { body: bodyB64, prekey } = await place()
    const payload = { ivB64, payloadB64, passing: true }
    if (!looks(session)) continue
    const seen = await boris.ask({ op: 'decryptPayload', ...sender, bodyB64, prekey, payload, fresh: false })
    expect(seen.text).toBe('here')
    if (session === 0) await firstLook?.(anna, boris)
  }
  return [anna, boris] as const
}

test('who looked at a friend’s place for a moment each day can read what she writes then', async () => {
  const [anna, boris] = await afterWeeksOfPlaces(() => true)
  expect(await boris.read(anna, await seals(anna, boris, 'text'))).toBe('text')
  const { [`session:${anna.jid}.${anna.deviceId}`]: record } = await boris.ask({ op: 'dumpSnapshot' })
  expect(Object.keys((JSON.parse(String(record)) as { sessions: object }).sessions).length).toBeLessThan(8)
})

test.each([false, true])('who saw her place weeks ago can write to her, or call (%s)', async (passing) => {
  const [anna, boris] = await afterWeeksOfPlaces((session) => session === 0)
  expect(await anna.read(boris, await seals(boris, anna, 'answer', passing))).toBe('answer')
  expect(await boris.read(anna, await seals(anna, boris, 'text'))).toBe('text')
  expect((await seals(boris, anna, 'text', passing)).prekey).toBe(false)
})

test.each([false, true])(
  'who answered at his first look, if only with his place (%s), can read her ever after',
  async (passing) => {
    const [anna, boris] = await afterWeeksOfPlaces(
      () => true,
      async (anna, boris) => {
        expect(await anna.read(boris, await seals(boris, anna, 'answer', passing))).toBe('answer')
        for (let n = 0; n < 25; n++) await seals(anna, boris, '', true)
      },
    )
    expect(await boris.read(anna, await seals(anna, boris, 'text'))).toBe('text')
  },
)
