import { expect, test } from 'vitest'
import { testDevice, type TestDevice } from '@/crypto/testing/workerDevice'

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
