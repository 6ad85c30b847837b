import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { useSession } from '@/core/session/sessionStore'
import { shownTransfer, testTransfer } from '@/media/testing/transfer'
import { flushPendingIce } from '@/media/transfer/transferConnection'
import {
  abortAllTransfers,
  handleP2pFileMessage,
  handleP2pFileSignal,
  offerFile,
} from '@/media/transfer/transferSession'
import { buildP2pFileElement } from '@/media/transfer/transferSignals'
import { useTransferStore } from '@/media/transfer/transferStore'
import { xml } from '@/xmpp/client/createXmppClient'
import type { LeavingFile } from '@/xmpp/sending/sendFile'

const id = 'p2p_test_1'
const phone = 'boris@space.test/phone'
const laptop = 'boris@space.test/laptop'

/** Connects to nobody. */
class TestConnection extends EventTarget {
  remoteDescription: object | null = null
  candidates: string[] = []
  createDataChannel = () => Object.assign(new EventTarget(), { close() {} })
  createOffer = () => new Promise(() => {})
  addIceCandidate = async ({ candidate = '' }: RTCIceCandidateInit) => void this.candidates.push(candidate)
  close(): void {}
}

beforeEach(() => {
  vi.useFakeTimers()
  vi.stubGlobal('RTCPeerConnection', TestConnection)
})
afterEach(() => {
  vi.useRealTimers()
  vi.unstubAllGlobals()
  abortAllTransfers()
  useSession.getState().reset()
})

test('the first device that accepts gets the file, and only it is heard', async () => {
  testTransfer({ status: 'offering' }, new Blob(['0123456789']))
  handleP2pFileSignal('eve@space.test/x', { action: 'accept', id })
  expect(shownTransfer()?.status).toBe('offering')
  handleP2pFileSignal(phone, { action: 'accept', id })
  handleP2pFileSignal(laptop, { action: 'accept', id })
  handleP2pFileSignal(laptop, { action: 'cancel', id, reason: 'Не удалось' })
  expect(shownTransfer()).toMatchObject({ status: 'connecting', peerFullJid: phone })

  await vi.advanceTimersByTimeAsync(45_000)
  expect(shownTransfer()).toMatchObject({
    status: 'error',
    error: 'Не удалось установить прямое соединение за 45 с. Оба устройства должны быть в сети.',
  })
  handleP2pFileSignal(phone, { action: 'cancel', id, reason: '' })
  expect(shownTransfer()?.status).toBe('error')
})

test('a refusal counts from any device of the person', () => {
  testTransfer({ status: 'transferring', peerFullJid: phone })
  handleP2pFileSignal('eve@space.test/x', { action: 'decline', id, reason: '' })
  expect(shownTransfer()?.status).toBe('transferring')
  handleP2pFileSignal(laptop, { action: 'decline', id, reason: '' })
  expect(shownTransfer()).toMatchObject({ status: 'cancelled', error: 'Собеседник отклонил передачу' })
})

test('candidates wait for the description to which they belong, 128 of them', async () => {
  const runtime = testTransfer({ peerFullJid: phone })
  const pc = new TestConnection()
  runtime.pc = pc as unknown as RTCPeerConnection
  for (let n = 0; n < 129; n++)
    handleP2pFileSignal(phone, { action: 'rtc-ice', id, candidate: { candidate: String(n) } })
  expect(pc.candidates).toEqual([])
  pc.remoteDescription = {}
  await flushPendingIce(runtime)
  expect(pc.candidates).toEqual(Array.from({ length: 128 }, (_, n) => String(n)))
})

test('an offer counts once, and only sealed', () => {
  const offer = { action: 'offer', id, name: 'a', size: 1, mime: '', chunkSize: 65_536 } as const
  useSession.setState({ jid: 'anna@space.test/here', activeJid: 'clara@space.test' })
  const message = xml('message', { from: phone }, buildP2pFileElement(offer))
  expect(handleP2pFileMessage(message)).toBe(true)
  expect(shownTransfer()).toBeUndefined()
  handleP2pFileSignal(phone, offer)
  handleP2pFileSignal(laptop, { ...offer, name: 'b' })
  expect(shownTransfer()).toMatchObject({ status: 'incoming', fileName: 'a', peerFullJid: phone })
  expect(useSession.getState().contacts.map(({ jid }) => jid)).toEqual(['boris@space.test'])
})

test.each([
  [0, 'Пустой файл', 0],
  [20 * 1024 ** 3 + 1, 'Файл больше 20 ГБ – сейчас это предел прямой передачи', 0],
  [20 * 1024 ** 3, 'Нет подключения к серверу', 1],
])('a file of %d bytes offered while offline: %s', async (size, refusal, cards) => {
  await expect(offerFile(phone, { size, type: '' } as LeavingFile, 'a')).rejects.toThrow(refusal)
  const [transfer, ...others] = useTransferStore.getState().transfers.values()
  expect([transfer, ...others].filter(Boolean).map((card) => card?.error)).toEqual(cards ? [refusal] : [])
})
