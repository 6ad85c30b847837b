import type { SaveSink } from '@/media/transfer/saveSink'
import { sendP2pFileControl } from '@/media/transfer/sendSignal'
import { openTransfer, useTransferStore } from '@/media/transfer/transferStore'

/** What a transfer holds open, from the offer or its acceptance until it is closed. */
export interface TransferRuntime {
  readonly id: string
  /** The file being sent. */
  readonly file?: Blob
  /** Aborted when the transfer is closed: listeners end with it, and every step looks at it after each wait. */
  readonly life: AbortController
  /** Where the arriving file is written. */
  sink?: SaveSink
  pc?: RTCPeerConnection
  dc?: RTCDataChannel
  /** Candidates that came before the description to which they belong. */
  pendingIce: RTCIceCandidateInit[]
  /** Bytes that the receiver wrote; unknown until it tells for the first time. */
  acknowledged?: number
  /** The sender said that it sent everything: the rest is this device's own work, and needs no connection. */
  complete?: boolean
  /** The last progress shown. */
  shown: { at: number; bytes: number }
  deadline?: ReturnType<typeof setTimeout>
  lost?: ReturnType<typeof setTimeout>
}

export const transferRuntimes = new Map<string, TransferRuntime>()

const PROGRESS_MS = 220
/** How long a reason may take through the server after the direct connection broke off. */
const REASON_MS = 3000

export function openRuntime(id: string, file?: Blob): TransferRuntime {
  const runtime = { id, file, life: new AbortController(), pendingIce: [], shown: { at: Date.now(), bytes: 0 } }
  transferRuntimes.set(id, runtime)
  return runtime
}

/** Ends everything that the transfer holds open; an unfinished file is discarded. Its record stays. */
export function closeTransfer(id: string): void {
  const runtime = transferRuntimes.get(id)
  if (!runtime) return
  transferRuntimes.delete(id)
  clearTimeout(runtime.deadline)
  clearTimeout(runtime.lost)
  runtime.life.abort()
  runtime.dc?.close()
  runtime.pc?.close()
  void runtime.sink?.abort()
}

export function failTransfer(id: string, error: string, tellPeer = true): void {
  const transfer = openTransfer(id)
  closeTransfer(id)
  if (!transfer) return
  useTransferStore.getState().patch(id, { status: 'error', error, speedBps: 0 })
  if (!tellPeer) return
  const { peerFullJid, peerJid } = transfer
  sendP2pFileControl(peerFullJid ?? peerJid, { action: 'cancel', id, reason: error }).catch(() => {})
}

/** The next step must come in time. Each step sets its own deadline, or lifts the last one. */
export function setDeadline(runtime: TransferRuntime, ms: number, error: string): void {
  clearTimeout(runtime.deadline)
  runtime.deadline = setTimeout(() => failTransfer(runtime.id, error), ms)
}

export const liftDeadline = ({ deadline }: TransferRuntime): void => clearTimeout(deadline)

/** The connection broke off. If the other side ended it, the reason comes through the server and counts instead. */
export function connectionLost(runtime: TransferRuntime, error: string): void {
  if (runtime.life.signal.aborted || runtime.complete) return
  runtime.lost ??= setTimeout(() => failTransfer(runtime.id, error, false), REASON_MS)
}

export function reportTransferProgress(runtime: TransferRuntime, bytes: number, forced = false): void {
  const now = Date.now()
  const elapsed = now - runtime.shown.at
  if (!forced && elapsed < PROGRESS_MS) return
  const speedBps = elapsed > 0 ? Math.round((Math.max(0, bytes - runtime.shown.bytes) * 1000) / elapsed) : 0
  runtime.shown = { at: now, bytes }
  useTransferStore.getState().patch(runtime.id, { transferred: bytes, speedBps })
}
