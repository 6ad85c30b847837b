import { expect, test } from 'vitest'
import { testDevice } from '@/crypto/testing/workerDevice'

async function talking() {
  const [anna, boris] = [await testDevice('anna@example.test'), await testDevice('boris@example.test')]
  await anna.greet(boris, 0)
  await boris.read(anna, await anna.write(boris, 'hello'))
  await anna.read(boris, await boris.write(anna, 'hi'))
  return [anna, boris] as const
}

test('a key that was taken ahead changes nothing that must be saved, and no crash brings it back', async () => {
  const [anna, boris] = await talking()
  await anna.ask({ op: 'prepareNext', jids: [boris.jid, 'nobody@example.test'] })
  const saved = await anna.ask({ op: 'dumpSnapshot' })
  const quick = await anna.write(boris, 'quick')
  expect(await anna.ask({ op: 'dumpSnapshot' })).toEqual(saved)
  const next = await anna.write(boris, 'next') // must be saved before it leaves, and was not
  expect(await anna.ask({ op: 'dumpSnapshot' })).not.toEqual(saved)

  const restarted = await testDevice(anna.jid, saved)
  const after = await restarted.write(boris, 'after')
  expect(after.body).not.toBe(next.body)
  expect(await boris.read(anna, quick)).toBe('quick')
  expect(await boris.read(anna, after)).toBe('after')
})

test('an answer begins a new chain, for which the key taken ahead is none', async () => {
  const [anna, boris] = await talking()
  const prepare = { op: 'prepareNext', jids: [boris.jid] } as const
  await anna.ask(prepare)
  await boris.read(anna, await anna.write(boris, 'one'))
  await anna.ask(prepare)
  await anna.read(boris, await boris.write(anna, 'two'))
  const saved = await anna.ask({ op: 'dumpSnapshot' })
  const three = await anna.write(boris, 'three')
  expect(await anna.ask({ op: 'dumpSnapshot' })).not.toEqual(saved)
  expect(await boris.read(anna, three)).toBe('three')
})

test('the other side doesn’t wait for keys that were taken ahead and never used', async () => {
  const [anna, boris] = await talking()
  const lengthAfterCalls = async () => {
    for (let n = 0; n < 15; n++) {
      await boris.read(anna, await anna.write(boris, 'call'))
      await anna.ask({ op: 'prepareNext', jids: [boris.jid] })
      await anna.read(boris, await boris.write(anna, 'answer'))
    }
    return JSON.stringify(await boris.ask({ op: 'dumpSnapshot' })).length
  }
  const before = await lengthAfterCalls()
  expect(await lengthAfterCalls()).toBeLessThan(before + 500)
})

test('whoever shows his place to a friend saves his keys once for many places, also when she shows hers', async () => {
  const [anna, boris] = await talking()
  const keyB64 = btoa('place')
  const saves = async (isAnswered: boolean) => {
    let count = 0
    for (let n = 0; n < 40; n++) {
      const place = await anna.ask({
        op: 'encryptKey',
        jid: boris.jid,
        deviceId: boris.deviceId,
        keyB64,
        passing: 'often',
      })
      if (anna.store.changed) count++
      expect(await boris.read(anna, place)).toBe('place')
      const answer = { op: 'encryptKey', jid: anna.jid, deviceId: anna.deviceId, keyB64, passing: 'often' } as const
      if (isAnswered) await anna.read(boris, await boris.ask(answer))
    }
    return count
  }
  expect(await saves(true)).toBeLessThan(5)
  expect(await saves(false)).toBeLessThan(5)
})

test('whenever the program is killed, no key serves twice and every text that left opens', async () => {
  let seed = 5
  const random = () => (seed = (seed * 48_271) % 2_147_483_647) / 2_147_483_647
  let [anna, boris] = await talking()
  let saved = await anna.ask({ op: 'dumpSnapshot' })
  const save = async () => (saved = await anna.ask({ op: 'dumpSnapshot' }))
  const isKilled = async () => {
    if (random() > 0.3) return false
    anna = await testDevice(anna.jid, saved)
    return true
  }
  for (let n = 0; n < 40; n++) {
    if (random() < 0.2) {
      const answer = await boris.write(anna, `answer ${n}`)
      expect(await anna.read(boris, answer)).toBe(`answer ${n}`)
      if (await isKilled()) expect(await anna.read(boris, answer)).toBe(`answer ${n}`) // the archive brings it again
      await save()
    }
    const message = await anna.write(boris, `text ${n}`)
    const isQuick = JSON.stringify(await anna.ask({ op: 'dumpSnapshot' })) === JSON.stringify(saved)
    if (!isQuick) {
      if (await isKilled()) continue // before it could leave
      await save()
    }
    expect(await boris.read(anna, message)).toBe(`text ${n}`)
    if (await isKilled()) continue
    await anna.ask({ op: 'prepareNext', jids: [boris.jid] })
    if (!(await isKilled())) await save()
  }
})
