import { bareJid } from '@/core/jid'
import { Button } from '@/look/controls/Button'
import { Notice } from '@/look/controls/Notice'
import { P2pTransferCard } from '@/media/transfer/TransferCard'
import { formatFileBytes, transferPercent } from '@/media/transfer/transferFormats'
import { isTransferFinished, type P2pTransfer, useTransferStore } from '@/media/transfer/transferStore'
import './transfer.css'

const elsewhereText = (transfer: P2pTransfer): string =>
  transfer.status === 'incoming'
    ? `Входящий P2P-файл в другом чате: ${transfer.fileName} (${formatFileBytes(transfer.size)})`
    : `Идёт прямая передача в другом чате: ${transfer.fileName} (${transferPercent(transfer)}%)`

interface P2pTransferTrayProps {
  /** The open chat. */
  peer: string
  onOpenChat: (jid: string) => void
}

/** The direct transfers with this person, and a word about one that runs in another chat. */
export function P2pTransferTray({ peer, onOpenChat }: P2pTransferTrayProps) {
  const transfers = useTransferStore((store) => store.transfers)
  const newestFirst = [...transfers.values()].toSorted((a, b) => b.createdAt - a.createdAt)
  const here = newestFirst.filter(({ peerJid }) => peerJid === bareJid(peer))
  const elsewhere = newestFirst.find((transfer) => !here.includes(transfer) && !isTransferFinished(transfer))
  if (here.length === 0 && !elsewhere) return null
  return (
    <div className="p2p-tray">
      {elsewhere && (
        <Notice icon="file" action={<Button onClick={() => onOpenChat(elsewhere.peerJid)}>Открыть чат</Button>}>
          {elsewhereText(elsewhere)}
        </Notice>
      )}
      {here.map((transfer) => (
        <P2pTransferCard key={transfer.id} transfer={transfer} />
      ))}
    </div>
  )
}
