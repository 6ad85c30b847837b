import { userErrorText } from '@/core/errorText'
import { type Bytes, concatBytes } from '@/core/bytes'
import { taskQueue } from '@/core/taskQueue'
import { parseTransferControl, transferControlText } from '@/media/transfer/channelMessages'
import {
  closeTransfer,
  connectionLost,
  failTransfer,
  liftDeadline,
  reportTransferProgress,
  type TransferRuntime,
} from '@/media/transfer/transferRuntime'
import { useTransferStore } from '@/media/transfer/transferStore'

const ACK_BYTES = 1024 ** 2
/** Frames written at once: each write costs a way to the disk and back. */
const BATCH = 16
/** The last word must still reach the sender. */
const CLOSE_MS = 400

/** Writes what arrives into the transfer's file, in the order in which it came, and tells the sender how far it is. */
export function receiveFileChunks(runtime: TransferRuntime, size: number, channel: RTCDataChannel): void {
  const { id, life } = runtime
  const { signal } = life
  const inOrder = taskQueue()
  const waiting: Bytes[] = []
  let arrived = 0
  let received = 0
  let acknowledged = 0
  runtime.dc = channel
  channel.binaryType = 'arraybuffer'
  runtime.shown = { at: Date.now(), bytes: 0 }

  async function writeWaiting(): Promise<void> {
    while (waiting.length > 0 && !signal.aborted) await write(concatBytes(...waiting.splice(0, BATCH)))
  }

  async function write(bytes: Bytes): Promise<void> {
    if (!runtime.sink) return
    await runtime.sink.write(bytes)
    if (signal.aborted) return
    received += bytes.length
    reportTransferProgress(runtime, received)
    if (received - acknowledged < ACK_BYTES || channel.readyState !== 'open') return
    acknowledged = received
    channel.send(transferControlText({ t: 'ack', bytes: received }))
  }

  async function finish(): Promise<void> {
    const { sink } = runtime
    if (signal.aborted || !sink) return
    runtime.sink = undefined
    const { pathLabel, bytes } = await sink.finish(size)
    if (signal.aborted) return
    if (channel.readyState === 'open') channel.send(transferControlText({ t: 'done', bytes }))
    useTransferStore.getState().patch(id, { status: 'done', transferred: bytes, speedBps: 0, savedPath: pathLabel })
    runtime.deadline = setTimeout(() => closeTransfer(id), CLOSE_MS)
  }

  const inTurn = (step: () => Promise<void>, failure: string) =>
    void inOrder(step).catch((error: unknown) => failTransfer(id, userErrorText(error, failure)))

  function takeText(text: string): void {
    const control = parseTransferControl(text)
    if (control?.t === 'error') failTransfer(id, control.message || 'Отправитель прервал передачу', false)
    if (control?.t !== 'done' || runtime.complete) return
    runtime.complete = true
    inTurn(finish, 'Не удалось сохранить файл')
  }

  function takeBytes(bytes: Bytes): void {
    // Counted as they come, not as they are written: what waits for a slow disk lies in memory.
    arrived += bytes.length
    if (arrived > size) failTransfer(id, 'Получено больше байт, чем указано в описании файла')
    else if (bytes.length > 0 && waiting.push(bytes) === 1) inTurn(writeWaiting, 'Ошибка записи файла на диск')
  }

  channel.addEventListener(
    'open',
    () => {
      liftDeadline(runtime)
      useTransferStore.getState().patch(id, { status: 'transferring' })
    },
    { signal },
  )
  channel.addEventListener(
    'message',
    ({ data }: MessageEvent<string | ArrayBuffer>) => {
      if (typeof data === 'string') takeText(data)
      else takeBytes(new Uint8Array(data))
    },
    { signal },
  )
  const lost = (error: string) => () => connectionLost(runtime, error)
  channel.addEventListener('error', lost('Ошибка прямого канала передачи данных'), { signal })
  channel.addEventListener('close', lost('Собеседник закрыл канал до окончания передачи'), { signal })
}
