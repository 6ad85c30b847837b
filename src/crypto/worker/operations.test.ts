import { expect, test } from 'vitest'
import { testDevice } from './testDevice'

test('two devices write to each other', async () => {
  const anna = await testDevice('anna@x')
  const boris = await testDevice('boris@x')
  await anna.ask({
    op: 'processPreKey',
    jid: 'boris@x',
    deviceId: boris.deviceId,
    bundle: await boris.bundle(0),
    refresh: false,
  })
  const w = await anna.ask({ op: 'encryptKey', jid: 'boris@x', deviceId: boris.deviceId, keyB64: btoa('hello') })
  const o = await boris.ask({
    op: 'decryptKey',
    jid: 'anna@x',
    deviceId: anna.deviceId,
    bodyB64: w.body,
    prekey: w.prekey,
  })
  expect(atob(o.keyB64)).toBe('hello')
  const w2 = await boris.ask({ op: 'encryptKey', jid: 'anna@x', deviceId: anna.deviceId, keyB64: btoa('hello2') })
  expect(w2.type).toBe(1)
  const o2 = await anna.ask({
    op: 'decryptKey',
    jid: 'boris@x',
    deviceId: boris.deviceId,
    bodyB64: w2.body,
    prekey: w2.prekey,
  })
  expect(atob(o2.keyB64)).toBe('hello2')
})
