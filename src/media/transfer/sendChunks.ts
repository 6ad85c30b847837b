import { userErrorText } from '@/core/errorText'
import { transferControlText } from '@/media/transfer/channelMessages'
import { P2P_CHUNK_BYTES } from '@/media/transfer/transferLimits'
import {
  failTransfer,
  liftDeadline,
  reportTransferProgress,
  type TransferRuntime,
} from '@/media/transfer/transferRuntime'
import { useTransferStore } from '@/media/transfer/transferStore'

const MIB = 1024 ** 2
/** Read at once: a file access for every chunk would take most of the time. */
const BLOCK_BYTES = 4 * MIB
const BUFFER_FULL = MIB
const BUFFER_LOW = 256 * 1024
/** What may be on its way to a receiver that tells what it wrote: it waits there in memory. */
const WINDOW_BYTES = 64 * MIB
const POLL_MS = 100

/** Waits until the channel and the receiver take more, or the channel is closed. */
function waitBufferDrain(channel: RTCDataChannel, runtime: TransferRuntime, sent: number): Promise<void> {
  const isOver = () => runtime.life.signal.aborted || channel.readyState !== 'open'
  const unwritten = () => (runtime.acknowledged === undefined ? 0 : sent - runtime.acknowledged)
  if (channel.bufferedAmount <= BUFFER_FULL && unwritten() <= WINDOW_BYTES) return Promise.resolve()
  return new Promise((resolve) => {
    const waiting = new AbortController()
    const look = () => {
      if (!isOver() && (channel.bufferedAmount > BUFFER_LOW || unwritten() > WINDOW_BYTES)) return
      clearInterval(poll)
      waiting.abort()
      resolve()
    }
    const poll = setInterval(look, POLL_MS)
    for (const event of ['bufferedamountlow', 'close'])
      channel.addEventListener(event, look, { signal: waiting.signal })
  })
}

/** Sends the whole file, as fast as the other device takes it. */
export async function sendFileChunks(runtime: TransferRuntime, file: Blob, channel: RTCDataChannel): Promise<void> {
  const { id, life } = runtime
  const isOver = () => life.signal.aborted || channel.readyState !== 'open'
  channel.bufferedAmountLowThreshold = BUFFER_LOW
  liftDeadline(runtime)
  runtime.shown = { at: Date.now(), bytes: 0 }
  useTransferStore.getState().patch(id, { status: 'transferring' })
  try {
    let sent = 0
    while (sent < file.size) {
      const block = await file.slice(sent, sent + BLOCK_BYTES).arrayBuffer()
      for (let at = 0; at < block.byteLength; at += P2P_CHUNK_BYTES) {
        await waitBufferDrain(channel, runtime, sent)
        if (isOver()) return
        const chunk = new Uint8Array(block, at, Math.min(P2P_CHUNK_BYTES, block.byteLength - at))
        channel.send(chunk)
        sent += chunk.length
        reportTransferProgress(runtime, sent)
      }
    }
    if (isOver()) return
    reportTransferProgress(runtime, sent, true)
    channel.send(transferControlText({ t: 'done', bytes: sent }))
  } catch (error) {
    failTransfer(id, userErrorText(error, 'Сбой чтения или отправки файла'))
  }
}
