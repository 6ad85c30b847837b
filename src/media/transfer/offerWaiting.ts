import { leavingFile } from '@/media/outbox/leavingFile'
import { filesTo, lendFile, type OutboxFile, takeBackFile } from '@/media/outbox/fileOutbox'
import { loadTransfers } from '@/media/transfer/transferDoor'
import { isTransferFinished, useTransferStore } from '@/media/transfer/transferStore'

/**
 * Offers a file directly to the other device. Unless it arrives there, it waits again as before; what the user takes
 * back himself is gone, or it would leave with his next message. False: it was taken out, offered or sent while a long
 * film was being read.
 */
export async function offerWaitingFile(waiting: OutboxFile): Promise<boolean> {
  const { file, name } = await leavingFile(waiting)
  const { offerFile } = await loadTransfers()
  const isMeant = filesTo(waiting.to).some(({ messageId, lent }) => messageId === waiting.messageId && !lent)
  if (!isMeant) return false
  const id = await offerFile(waiting.to, file, name)
  const giveBack = lendFile(waiting.messageId)
  const stop = useTransferStore.subscribe(follow)
  follow()
  function follow(): void {
    const transfer = useTransferStore.getState().transfers.get(id)
    if (transfer && !isTransferFinished(transfer)) return
    stop()
    if (transfer?.endedHere) takeBackFile(waiting)
    else giveBack(transfer?.status === 'done')
  }
  return true
}
