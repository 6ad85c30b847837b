import { openRuntime, type TransferRuntime } from '@/media/transfer/transferRuntime'
import { type P2pTransfer, useTransferStore } from '@/media/transfer/transferStore'

/** A transfer as it stands in the middle of things. */
export function testTransfer(fields: Partial<P2pTransfer>, file?: Blob): TransferRuntime {
  const now = Date.now()
  const transfer: P2pTransfer = {
    id: 'p2p_test_1',
    direction: 'out',
    peerJid: 'boris@space.test',
    fileName: 'a.zip',
    size: 10,
    mime: '',
    chunkSize: 65_536,
    status: 'transferring',
    transferred: 0,
    speedBps: 0,
    route: 'unknown',
    createdAt: now,
    updatedAt: now,
    ...fields,
  }
  useTransferStore.getState().upsert(transfer)
  return openRuntime(transfer.id, file)
}

export const shownTransfer = (id = 'p2p_test_1'): P2pTransfer | undefined =>
  useTransferStore.getState().transfers.get(id)

/** One end of a data channel: what is sent through it, and a way to let the other end speak. */
export class TestChannel extends EventTarget {
  readyState = 'open'
  bufferedAmount = 0
  sent: (string | Uint8Array)[] = []
  sentBytes = 0
  send(data: string | Uint8Array): void {
    this.sent.push(data)
    if (typeof data !== 'string') this.sentBytes += data.length
  }
  hears(data: string | ArrayBuffer): void {
    this.dispatchEvent(new MessageEvent('message', { data }))
  }
  close(): void {
    this.readyState = 'closed'
    this.dispatchEvent(new Event('close'))
  }
  /** As the platform's own, of which only this much is used. */
  get real(): RTCDataChannel {
    return this as unknown as RTCDataChannel
  }
}
