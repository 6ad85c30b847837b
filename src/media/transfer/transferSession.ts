import { onAnnounced } from '@/core/appBus'
import { calmly } from '@/core/calmly'
import { userErrorText } from '@/core/errorText'
import { bareJid, sameBareJid } from '@/core/jid'
import { randomText } from '@/core/ids'
import { log } from '@/core/log/logger'
import { holdScreenOn } from '@/core/mobile/screenOn'
import { showToast } from '@/core/notify/toast'
import { sanitizeFileName } from '@/core/platform/safeFileName'
import { useSession } from '@/core/session/sessionStore'
import { roomOf } from '@/crypto/control/controlParties'
import { isAuthenticatedControl } from '@/crypto/control/openControl'
import { parseTransferControl } from '@/media/transfer/channelMessages'
import { openSaveSink } from '@/media/transfer/openSaveSink'
import { receiveFileChunks } from '@/media/transfer/receiveChunks'
import { sendFileChunks } from '@/media/transfer/sendChunks'
import { sendP2pFileControl } from '@/media/transfer/sendSignal'
import { createTransferConnection, flushPendingIce, takeIceCandidate } from '@/media/transfer/transferConnection'
import { P2P_CHUNK_BYTES, P2P_FILE_NS, P2P_MAX_FILE_BYTES, P2P_OFFER_MS } from '@/media/transfer/transferLimits'
import {
  closeTransfer,
  connectionLost,
  failTransfer,
  openRuntime,
  setDeadline,
  type TransferRuntime,
  transferRuntimes,
} from '@/media/transfer/transferRuntime'
import { mimeOrDefault, type P2pFileSignal, parseP2pFileElement } from '@/media/transfer/transferSignals'
import { openTransfer, type P2pTransfer, useTransferStore } from '@/media/transfer/transferStore'
import type { Element } from '@/xmpp/client/createXmppClient'
import { onDeviceSeen } from '@/xmpp/client/onDeviceSeen'
import { getLocalJid } from '@/xmpp/client/sessionRuntime'
import { isChatOnScreen } from '@/xmpp/notify/chatVisibility'
import { openNotifiedChat } from '@/xmpp/ports'
import { ensureContact } from '@/xmpp/roster/roster'
import type { LeavingFile } from '@/xmpp/sending/sendFile'

/* How a file goes directly from device to device: what the two people do, and what the devices tell each other. */

const patch = (id: string, changes: Partial<P2pTransfer>) => useTransferStore.getState().patch(id, changes)

const startOf = (transfer: Pick<P2pTransfer, 'id' | 'direction' | 'peerJid' | 'fileName' | 'size' | 'mime'>) => ({
  ...transfer,
  transferred: 0,
  speedBps: 0,
  route: 'unknown' as const,
  createdAt: Date.now(),
  updatedAt: Date.now(),
})

// What people do

/** Offers a file to all devices of a contact; the first that accepts gets it. Answers with the transfer's id. */
export async function offerFile(peer: string, file: LeavingFile, name?: string): Promise<string> {
  if (file.size === 0) throw new Error('Пустой файл')
  if (file.size > P2P_MAX_FILE_BYTES) throw new Error('Файл больше 20 ГБ – сейчас это предел прямой передачи')
  const id = `p2p_${Date.now().toString(36)}_${randomText(8)}`
  const peerJid = bareJid(peer)
  const fileName = sanitizeFileName(name || (file instanceof File && file.name) || 'file')
  const { size } = file
  const mime = mimeOrDefault(file.type)
  const chunkSize = P2P_CHUNK_BYTES
  useTransferStore.getState().upsert({
    ...startOf({ id, direction: 'out', peerJid, fileName, size, mime }),
    chunkSize,
    status: 'offering',
  })
  const runtime = openRuntime(id, file)
  const offer = { action: 'offer', id, name: fileName, size, mime, chunkSize } as const
  try {
    await sendP2pFileControl(peerJid, offer)
  } catch (error) {
    closeTransfer(id)
    patch(id, { status: 'error', error: userErrorText(error, 'Не удалось начать прямую передачу') })
    throw error
  }
  if (runtime.life.signal.aborted) return id
  holdScreenOn(runtime.life.signal)
  offerToNewDevices(runtime, peerJid, offer)
  // The answer may have come while the offer was still on its way out.
  if (openTransfer(id)?.status === 'offering')
    setDeadline(runtime, P2P_OFFER_MS, 'Собеседник не принял файл за 10 минут – предложение отменено.')
  log.info('transfer', 'p2p-file offer sent', { id, size })
  return id
}

/** One that comes online, or whose fingerprint was compared just now, has missed the offer. The others ignore it. */
function offerToNewDevices({ id, life: { signal } }: TransferRuntime, peerJid: string, offer: P2pFileSignal): void {
  const offerAgain = calmly(() => {
    if (openTransfer(id)?.status !== 'offering') return
    patch(id, {}) // its card says who can't see it
    sendP2pFileControl(peerJid, offer).catch((error: unknown) => log.warn('transfer', 'p2p-file offer not sent', error))
  })
  const stops = [
    onDeviceSeen(peerJid, offerAgain),
    onAnnounced('tremzor-omemo-device-verified', ({ peer }) => peer === peerJid && offerAgain()),
  ]
  signal.addEventListener('abort', () => stops.forEach((stop) => stop()))
}

/** Takes an offered file, once the user has said where to. */
export async function acceptFileOffer(id: string): Promise<void> {
  const offer = openTransfer(id)
  const device = offer?.peerFullJid
  if (offer?.status !== 'incoming' || !device || transferRuntimes.has(id)) return
  const runtime = openRuntime(id)
  const { signal } = runtime.life
  const opened = await openSaveSink(offer)
  if (signal.aborted) {
    if (opened.ok) await opened.sink.abort()
    return
  }
  if (!opened.ok) {
    closeTransfer(id)
    if (!opened.canceled) patch(id, { status: 'error', error: opened.error || 'Не удалось открыть файл для записи' })
    return
  }
  runtime.sink = opened.sink
  patch(id, { status: 'connecting', savedPath: opened.sink.pathLabel, error: undefined })
  holdScreenOn(runtime.life.signal)
  try {
    const pc = await createTransferConnection(runtime, device)
    const receive = ({ channel }: RTCDataChannelEvent) => receiveFileChunks(runtime, offer.size, channel)
    pc.addEventListener('datachannel', receive, { signal, once: true })
    await sendP2pFileControl(device, { action: 'accept', id })
    log.info('transfer', 'p2p-file accept sent', { id })
  } catch (error) {
    failTransfer(id, userErrorText(error, 'Не удалось принять прямую передачу'))
  }
}

/** Ends an open transfer and tells the other side, as far as it can be reached. */
function endTransfer(transfer: P2pTransfer, error: string, signal: P2pFileSignal): void {
  closeTransfer(transfer.id)
  patch(transfer.id, { status: 'cancelled', speedBps: 0, error, endedHere: true })
  sendP2pFileControl(transfer.peerFullJid ?? transfer.peerJid, signal).catch(() => {})
}

export function declineFileOffer(id: string): void {
  const offer = openTransfer(id)
  if (offer?.status !== 'incoming') return
  endTransfer(offer, 'Вы отклонили файл', { action: 'decline', id, reason: 'Отклонено получателем' })
}

/** Ends a running transfer; a finished one goes from the screen. */
export function cancelTransfer(id: string): void {
  const transfer = openTransfer(id)
  if (transfer) endTransfer(transfer, 'Передача отменена', { action: 'cancel', id, reason: 'Отменено' })
  else useTransferStore.getState().remove(id)
}

/** Another account signs in: nothing goes on, and nobody is told. */
export function abortAllTransfers(): void {
  for (const id of transferRuntimes.keys()) closeTransfer(id)
  useTransferStore.getState().clearAll()
}

// What the other device says

/** The first device that accepted an offer gets a connection with the file's channel. */
async function connectToReceiver(runtime: TransferRuntime, file: Blob, device: string): Promise<void> {
  const { id, life } = runtime
  const { signal } = life
  patch(id, { status: 'connecting', peerFullJid: device })
  try {
    const pc = await createTransferConnection(runtime, device)
    const channel = pc.createDataChannel('p2p-file', { ordered: true })
    runtime.dc = channel
    channel.addEventListener('open', () => void sendFileChunks(runtime, file, channel), { signal })
    channel.addEventListener('message', ({ data }) => hearReceiver(runtime, file.size, data), { signal })
    const lost = (error: string) => () => connectionLost(runtime, error)
    channel.addEventListener('error', lost('Ошибка прямого канала отправки'), { signal })
    channel.addEventListener('close', lost('Канал передачи закрылся до завершения'), { signal })
    const { sdp } = await pc.createOffer()
    signal.throwIfAborted()
    if (!sdp) throw new Error('Пустой SDP offer')
    await pc.setLocalDescription({ type: 'offer', sdp })
    await sendP2pFileControl(device, { action: 'rtc-offer', id, sdp })
  } catch (error) {
    failTransfer(id, userErrorText(error, 'Не удалось запустить прямое соединение'))
  }
}

function hearReceiver(runtime: TransferRuntime, size: number, data: unknown): void {
  const control = typeof data === 'string' ? parseTransferControl(data) : undefined
  if (control?.t === 'ack') runtime.acknowledged = control.bytes
  if (control?.t === 'error') failTransfer(runtime.id, control.message || 'Ошибка у получателя', false)
  // Nobody has saved what isn't sent yet.
  if (control?.t !== 'done' || runtime.shown.bytes < size) return
  patch(runtime.id, { status: 'done', transferred: size, speedBps: 0 })
  closeTransfer(runtime.id)
}

async function answerSender(runtime: TransferRuntime, pc: RTCPeerConnection, device: string, offer: string) {
  try {
    await pc.setRemoteDescription({ type: 'offer', sdp: offer })
    await flushPendingIce(runtime)
    const { sdp } = await pc.createAnswer()
    runtime.life.signal.throwIfAborted()
    if (!sdp) throw new Error('Пустой SDP answer')
    await pc.setLocalDescription({ type: 'answer', sdp })
    await sendP2pFileControl(device, { action: 'rtc-answer', id: runtime.id, sdp })
  } catch (error) {
    failTransfer(runtime.id, userErrorText(error, 'Не удалось согласовать прямое соединение'))
  }
}

async function takeAnswer(runtime: TransferRuntime, pc: RTCPeerConnection, sdp: string): Promise<void> {
  try {
    await pc.setRemoteDescription({ type: 'answer', sdp })
    await flushPendingIce(runtime)
  } catch (error) {
    failTransfer(runtime.id, userErrorText(error, 'Не удалось применить ответ собеседника'))
  }
}

function takeOffer(from: string, offer: P2pFileSignal & { action: 'offer' }): void {
  const { transfers, upsert } = useTransferStore.getState()
  const { id, name, size, mime, chunkSize } = offer
  if (transfers.has(id)) return
  const record = startOf({ id, direction: 'in', peerJid: bareJid(from), fileName: name, size, mime })
  upsert({ ...record, peerFullJid: from, chunkSize, status: 'incoming' })
  ensureContact(from) // the offer shows in their chat
  log.info('transfer', 'p2p-file incoming offer', { id, size })
  // Only a chat that isn't covered shows transfers, and an offer runs out.
  const { jid, activeJid } = useSession.getState()
  if (!activeJid || !isChatOnScreen(jid, activeJid, activeJid))
    showToast(`Входящий файл напрямую (P2P): ${name}`, {
      action: { label: 'Открыть чат', onClick: () => openNotifiedChat(record.peerJid) },
    })
}

/** Acts on what an authenticated device said; whatever doesn't fit the transfer is ignored. */
export function handleP2pFileSignal(from: string, signal: P2pFileSignal): void {
  if (roomOf(from)) return // everybody in a room would pass for devices of one person
  if (signal.action === 'offer') return takeOffer(from, signal)
  const { id } = signal
  const transfer = openTransfer(id)
  const runtime = transferRuntimes.get(id)
  if (!transfer || !sameBareJid(transfer.peerJid, from)) return

  if (signal.action === 'accept') {
    if (transfer.status === 'offering' && runtime?.file) void connectToReceiver(runtime, runtime.file, from)
    return
  }
  if (signal.action === 'decline') return endedByPeer(id, signal.reason || 'Собеседник отклонил передачу')

  if (transfer.peerFullJid && transfer.peerFullJid !== from) return
  if (signal.action === 'cancel') return endedByPeer(id, signal.reason || 'Собеседник отменил передачу')
  if (!runtime?.pc) return
  if (signal.action === 'rtc-ice') void takeIceCandidate(runtime, signal.candidate)
  else if (signal.action === 'rtc-answer' && transfer.direction === 'out')
    void takeAnswer(runtime, runtime.pc, signal.sdp)
  else if (signal.action === 'rtc-offer' && transfer.direction === 'in')
    void answerSender(runtime, runtime.pc, from, signal.sdp)
}

function endedByPeer(id: string, error: string): void {
  closeTransfer(id)
  patch(id, { status: 'cancelled', speedBps: 0, error })
}

/** Takes the messages about direct transfers. Only those that came encrypted from another device have an effect. */
export function handleP2pFileMessage(message: Element): boolean {
  const element = message.getChild('p2p-file', P2P_FILE_NS)
  if (!element) return false
  const { from } = message.attrs
  if (!isAuthenticatedControl(message) || !from || from === getLocalJid()) return true
  const signal = parseP2pFileElement(element)
  if (signal) handleP2pFileSignal(from, signal)
  return true
}
