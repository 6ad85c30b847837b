import { observableStore } from '@/core/observableStore'

type TransferStatus = 'incoming' | 'offering' | 'connecting' | 'transferring' | 'done' | 'cancelled' | 'error'

/** One file on its way directly between two devices, as the screens see it. */
export interface P2pTransfer {
  id: string
  direction: 'in' | 'out'
  /** Bare JID of the other person. */
  peerJid: string
  /** The other device: the one that offered the file, or the one that accepted it. */
  peerFullJid?: string
  fileName: string
  /** In bytes, as `transferred` is. */
  size: number
  mime: string
  chunkSize: number
  status: TransferStatus
  transferred: number
  /** Bytes a second; 0 when nothing moves. */
  speedBps: number
  /** Straight, or through a relay where the networks allow nothing else. */
  route: 'unknown' | 'direct' | 'relay'
  createdAt: number
  updatedAt: number
  /** Why it ended, for the user. */
  error?: string
  savedPath?: string
  /** The user ended it himself. */
  endedHere?: true
}

interface TransferStore {
  transfers: ReadonlyMap<string, P2pTransfer>
  upsert: (transfer: P2pTransfer) => void
  /** Changes nothing when the transfer is gone. */
  patch: (id: string, changes: Partial<P2pTransfer>) => void
  remove: (id: string) => void
  clearAll: () => void
}

export const useTransferStore = observableStore<TransferStore>((set, get) => ({
  transfers: new Map(),
  upsert: (transfer) => set({ transfers: new Map(get().transfers).set(transfer.id, transfer) }),
  patch(id, changes) {
    const transfer = get().transfers.get(id)
    if (transfer) get().upsert({ ...transfer, ...changes, updatedAt: Date.now() })
  },
  remove(id) {
    const transfers = new Map(get().transfers)
    if (transfers.delete(id)) set({ transfers })
  },
  clearAll: () => set({ transfers: new Map() }),
}))

export const isTransferFinished = ({ status }: P2pTransfer): boolean =>
  status === 'done' || status === 'cancelled' || status === 'error'

/** A transfer that can still go on. */
export function openTransfer(id: string): P2pTransfer | undefined {
  const transfer = useTransferStore.getState().transfers.get(id)
  return transfer && !isTransferFinished(transfer) ? transfer : undefined
}
