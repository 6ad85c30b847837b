import { afterEach, expect, test, vi } from 'vitest'
import { receiveFileChunks } from '@/media/transfer/receiveChunks'
import { sendFileChunks } from '@/media/transfer/sendChunks'
import { shownTransfer, TestChannel, testTransfer } from '@/media/testing/transfer'
import { abortAllTransfers } from '@/media/transfer/transferSession'

afterEach(() => {
  abortAllTransfers()
  vi.useRealTimers()
})
const MIB = 1024 ** 2

/** A receiver whose disk answers when `write` is resolved. */
function receiver(size: number, write = (_bytes: Uint8Array) => Promise.resolve()) {
  const runtime = testTransfer({ direction: 'in', size })
  const channel = new TestChannel()
  const steps: string[] = []
  runtime.sink = {
    pathLabel: 'a.zip',
    async write(bytes) {
      await write(bytes)
      steps.push(new TextDecoder().decode(bytes.subarray(0, 6)))
    },
    async finish(bytes) {
      steps.push('finish')
      return { pathLabel: '/saved/a.zip', bytes }
    },
    async abort() {
      steps.push('abort')
    },
  }
  receiveFileChunks(runtime, size, channel.real)
  const hears = (text: string) => channel.hears(new TextEncoder().encode(text).buffer)
  return { channel, steps, hears }
}

test('a file is complete only after all that came before its end is written', async () => {
  const { channel, steps, hears } = receiver(6, () => new Promise((resolve) => setTimeout(resolve, 5)))
  hears('ab')
  hears('cd')
  hears('ef')
  channel.hears('{"t":"done","bytes":6}')
  await vi.waitFor(() => expect(shownTransfer()?.status).toBe('done'))
  expect(steps.join(' ')).toBe('abcdef finish')
  expect(channel.sent).toEqual(['{"t":"done","bytes":6}'])
  expect(shownTransfer()).toMatchObject({ transferred: 6, savedPath: '/saved/a.zip' })
})

test('the receiver tells of every MiB that it wrote', async () => {
  const { channel } = receiver(4 * MIB)
  for (let n = 0; n < 5; n++) {
    channel.hears(new ArrayBuffer(MIB / 2))
    await new Promise((resolve) => setTimeout(resolve))
  }
  expect(channel.sent).toEqual([`{"t":"ack","bytes":${MIB}}`, `{"t":"ack","bytes":${2 * MIB}}`])
})

test('a sender that leaves after its last word does not cost the file that a slow disk still writes', async () => {
  vi.useFakeTimers()
  const { channel, hears } = receiver(2, () => new Promise((resolve) => setTimeout(resolve, 20_000)))
  hears('ab')
  channel.hears('{"t":"done","bytes":2}')
  channel.close()
  await vi.advanceTimersByTimeAsync(20_000)
  expect(shownTransfer()?.status).toBe('done')
})

test('more bytes than were offered end the transfer, however slow the disk', async () => {
  const { steps, hears } = receiver(3, () => new Promise(() => {}))
  hears('ab')
  await Promise.resolve()
  hears('cd')
  await vi.waitFor(() => expect(shownTransfer()?.status).toBe('error'))
  expect(shownTransfer()?.error).toBe('Получено больше байт, чем указано в описании файла')
  expect(steps).toEqual(['abort'])
})

test('a disk that refuses ends the transfer with its reason', async () => {
  const { hears } = receiver(3, () => Promise.reject(new Error('Диск полон')))
  hears('abc')
  await vi.waitFor(() => expect(shownTransfer()?.error).toBe('Диск полон'))
})

function sender(size: number) {
  const file = { size, slice: (from: number, to: number) => new Blob([new Uint8Array(Math.min(to, size) - from)]) }
  const runtime = testTransfer({ size }, file as Blob)
  const channel = new TestChannel()
  const sent = sendFileChunks(runtime, file as Blob, channel.real)
  return { runtime, channel, sent }
}

test('the sender waits for a receiver that tells how far it is', async () => {
  const { runtime, channel, sent } = sender(100 * MIB)
  runtime.acknowledged = MIB
  await vi.waitFor(() => expect(channel.sentBytes).toBeGreaterThan(65 * MIB))
  await new Promise((resolve) => setTimeout(resolve, 150))
  expect(channel.sentBytes).toBeLessThan(66 * MIB)
  runtime.acknowledged = 60 * MIB
  await sent
  expect(channel.sent.at(-1)).toBe(`{"t":"done","bytes":${100 * MIB}}`)
})

test('a receiver that never tells gets the whole file too', async () => {
  const { channel, sent } = sender(70 * MIB + 1)
  await sent
  expect(channel.sentBytes).toBe(70 * MIB + 1)
  expect(shownTransfer()).toMatchObject({ status: 'transferring', transferred: 70 * MIB + 1 })
})
