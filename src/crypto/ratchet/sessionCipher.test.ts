import { expect, test } from 'vitest'
import { fromBase64, toBase64 } from '@/core/bytes'
import { testDevice, type TestDevice } from '@/crypto/testing/workerDevice'
import { deserializeRecord } from './sessionRecordText'
import { withoutSendingChains } from './withoutSendingChains'

const twoDevices = async (): Promise<[TestDevice, TestDevice]> => [
  await testDevice('anna@example.test'),
  await testDevice('boris@example.test'),
]

/** They have written to each other before Anna's backup was made. */
async function twoAndBackup() {
  const [anna, boris] = await twoDevices()
  await anna.greet(boris, 0)
  await boris.read(anna, await anna.write(boris, 'hello'))
  await anna.read(boris, await boris.write(anna, 'hello'))
  const backup = await anna.ask({ op: 'dumpSnapshot' })
  return { anna, boris, backup }
}

test('a session begins with key exchanges, until the other side answered', async () => {
  const [anna, boris] = await twoDevices()
  await anna.greet(boris, 0)
  const first = await anna.write(boris, 'one')
  const second = await anna.write(boris, 'two')
  expect([first.type, second.type]).toEqual([3, 3])
  expect(await boris.read(anna, second)).toBe('two')
  expect(await boris.read(anna, first)).toBe('one')

  const answer = await boris.write(anna, 'three')
  expect(answer.type).toBe(1)
  expect(await anna.read(boris, answer)).toBe('three')
  expect((await anna.write(boris, 'four')).type).toBe(1)
})

test('late messages open across ratchet steps, each of them once', async () => {
  const [anna, boris] = await twoDevices()
  await anna.greet(boris, 0)
  await boris.read(anna, await anna.write(boris, 'hello'))
  await anna.read(boris, await boris.write(anna, 'hello'))
  const early = [await anna.write(boris, '0'), await anna.write(boris, '1'), await anna.write(boris, '2')] as const
  expect(await boris.read(anna, early[2])).toBe('2')
  await anna.read(boris, await boris.write(anna, 'a step'))
  expect(await boris.read(anna, await anna.write(boris, 'another'))).toBe('another')
  expect(await boris.read(anna, early[0])).toBe('0')
  expect(await boris.read(anna, early[1])).toBe('1')
  await expect(boris.read(anna, early[1])).rejects.toThrow('MessageCounterError: Message key not found')
})

test('a missed message still opens after a lively talk, whose own chains are not kept', async () => {
  const [anna, boris] = await twoDevices()
  await anna.greet(boris, 0)
  const missed = await anna.write(boris, 'missed')
  for (let round = 0; round < 15; round++) {
    await boris.read(anna, await anna.write(boris, 'ping'))
    await anna.read(boris, await boris.write(anna, 'pong'))
  }
  const stored = (await boris.ask({ op: 'dumpSnapshot' }))[`session:${anna.jid}.${anna.deviceId}`]
  expect(deserializeRecord(String(stored)).getOpenSession()!.oldRatchetList).toHaveLength(11)
  expect(await boris.read(anna, missed)).toBe('missed')
})

test('a key exchange that comes again after a lively talk isn’t taken for a new session', async () => {
  const [anna, boris] = await twoDevices()
  const bundle = await boris.bundle(0)
  const begin = () => anna.ask({ op: 'processPreKey', jid: boris.jid, deviceId: boris.deviceId, bundle, refresh: true })
  await begin()
  await begin() // without the one-time key, which could serve only once
  const first = await anna.write(boris, 'first')
  await boris.read(anna, first)
  for (let round = 0; round < 15; round++) {
    await anna.read(boris, await boris.write(anna, 'pong'))
    await boris.read(anna, await anna.write(boris, 'ping'))
  }
  await expect(boris.read(anna, first)).rejects.toThrow('MessageCounterError')
})

test('two sessions that were started at the same moment lose no message', async () => {
  const [anna, boris] = await twoDevices()
  await anna.greet(boris, 0)
  await boris.greet(anna, 0)
  for (let round = 0; round < 8; round++) {
    const crossing = [
      await anna.write(boris, `to Boris ${round}`),
      await boris.write(anna, `to Anna ${round}`),
    ] as const
    expect(await boris.read(anna, crossing[0])).toBe(`to Boris ${round}`)
    expect(await anna.read(boris, crossing[1])).toBe(`to Anna ${round}`)
  }
})

test('a damaged message changes nothing: the real one still opens', async () => {
  const [anna, boris] = await twoDevices()
  await anna.greet(boris)
  await boris.read(anna, await anna.write(boris, 'hello'))
  const answer = await boris.write(anna, 'hello')
  const damaged = fromBase64(answer.body)
  damaged[damaged.length - 1]! ^= 1
  const before = await anna.ask({ op: 'dumpSnapshot' })
  await expect(anna.read(boris, { ...answer, body: toBase64(damaged) })).rejects.toThrow('Error: Bad MAC')
  expect(await anna.ask({ op: 'dumpSnapshot' })).toEqual(before)
  expect(await anna.read(boris, answer)).toBe('hello')
})

test('keys from a backup read on, but never send with keys that were used since', async () => {
  const { anna, boris, backup } = await twoAndBackup()
  for (const text of ['lost', 'after the backup']) await boris.read(anna, await anna.write(boris, text))
  const onTheOldSession = await boris.write(anna, 'still readable')

  const restored = await testDevice(anna.jid, withoutSendingChains(backup))
  await expect(restored.write(boris, 'too early')).rejects.toThrow('No session to encrypt message for')
  await restored.greet(boris, 1)
  expect(await restored.read(boris, onTheOldSession)).toBe('still readable')
  for (const text of ['one', 'two', 'three'])
    expect(await boris.read(restored, await restored.write(boris, text))).toBe(text)
})

test('what was written since the backup doesn’t wake a session whose other side has gone on', async () => {
  const { anna, boris, backup } = await twoAndBackup()
  await boris.read(anna, await anna.write(boris, 'one'))
  const missed = await boris.write(anna, 'two')
  await anna.read(boris, missed)
  await boris.read(anna, await anna.write(boris, 'three'))

  const restored = await testDevice(anna.jid, withoutSendingChains(backup))
  expect(await restored.read(boris, missed)).toBe('two')
  await expect(restored.write(boris, 'too early')).rejects.toThrow('No session to encrypt message for')
  await restored.greet(boris, 1)
  for (const text of ['four', 'five']) {
    expect(await boris.read(restored, await restored.write(boris, text))).toBe(text)
    expect(await restored.read(boris, await boris.write(restored, text))).toBe(text)
  }
})

test.each(['a text', 'a key exchange'])(
  '%s that is read late doesn’t lead back to a session that is lost',
  async (late) => {
    const { anna, boris, backup } = await twoAndBackup()
    await boris.read(anna, await anna.write(boris, 'one'))
    await anna.read(boris, await boris.write(anna, 'two'))
    if (late === 'a key exchange') await anna.greet(boris, 1)
    const missed = await anna.write(boris, 'three')

    // The archives of two groups, and the first one to answer has what was written last.
    const restored = await testDevice(anna.jid, withoutSendingChains(backup))
    await restored.greet(boris, 2)
    expect(await boris.read(restored, await restored.write(boris, 'four'), 4000)).toBe('four')
    expect(await boris.read(anna, missed, 3000)).toBe('three')
    expect(await restored.read(boris, await boris.write(restored, 'five'))).toBe('five')
  },
)

test('the first text of a session that a backup never knew doesn’t begin it anew', async () => {
  const [anna, boris] = await twoDevices()
  const backup = await anna.ask({ op: 'dumpSnapshot' })
  await boris.greet(anna)
  const first = await boris.write(anna, 'one')
  await anna.read(boris, first)
  await boris.read(anna, await anna.write(boris, 'two'))

  const restored = await testDevice(anna.jid, withoutSendingChains(backup))
  await restored.greet(boris, 0, 2000)
  await boris.read(restored, await restored.write(boris, 'three'))
  expect(await restored.read(boris, first, 1000)).toBe('one')
  expect(await boris.read(restored, await restored.write(boris, 'four'))).toBe('four')
})
