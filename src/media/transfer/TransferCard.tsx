import { useState } from 'react'
import { messagesWith } from '@/core/session/storedMessages'
import { hasUnconfirmedDevice } from '@/crypto/manager/unconfirmedDevices'
import { Button } from '@/look/controls/Button'
import { Card } from '@/look/controls/Card'
import { Progress } from '@/look/controls/Progress'
import { Icon, type IconName } from '@/look/icons/Icon'
import { P2P_TITLE, P2pConditions } from '@/media/transfer/P2pConditions'
import { formatFileBytes, p2pStatusText, transferPercent, transferProgressText } from '@/media/transfer/transferFormats'
import { withTransfers } from '@/media/transfer/transferDoor'
import { isTransferFinished, type P2pTransfer } from '@/media/transfer/transferStore'

const ICONS: Partial<Record<P2pTransfer['status'], IconName>> = { done: 'check', error: 'warning' }

/** Nothing that he wrote opens here: perhaps he doesn't know this device yet. */
function isUnheard(peer: string): boolean {
  const last = messagesWith(peer).findLast(({ mine, callEvent }) => !mine && !callEvent)
  return !last || last.omemoError === true
}

/** What keeps the offer from the other side, as far as it can be known here. */
function unseenBy(peer: string) {
  if (hasUnconfirmedDevice(peer))
    return <p>Не все устройства собеседника увидят файл, пока вы не сверите их отпечатки в окне «Устройства OMEMO».</p>
  return isUnheard(peer) && <p>Если это устройство у вас новое, собеседник увидит файл, когда сверит его отпечаток.</p>
}

/** One direct transfer: what happens to it, and what the user can do. */
export function P2pTransferCard({ transfer }: { transfer: P2pTransfer }) {
  const { id, status, fileName, savedPath, error } = transfer
  const [conditions, showConditions] = useState(status === 'incoming')
  const finished = isTransferFinished(transfer)
  const running = !finished && status !== 'incoming'
  const cancel = () => withTransfers((transfers) => transfers.cancelTransfer(id))
  return (
    <Card className={`p2p-card p2p-${status}`} aria-label={`${P2P_TITLE}: ${fileName}`}>
      <header>
        <Icon name={ICONS[status] ?? 'file'} />
        <div>
          <p className="p2p-file">
            <strong className="ui-cut" title={fileName}>
              {fileName}
            </strong>
            <span>{formatFileBytes(transfer.size)}</span>
          </p>
          <p className="p2p-status">{transferProgressText(transfer)}</p>
          {status === 'done' && savedPath && <p className="ui-cut" title={savedPath}>{`Сохранено: ${savedPath}`}</p>}
          {finished && error && error !== p2pStatusText(transfer) && <p>{error}</p>}
        </div>
        {finished && (
          <Button small kind="plain" onClick={cancel}>
            Скрыть
          </Button>
        )}
      </header>
      {running && (
        <Progress
          label={p2pStatusText(transfer)}
          hideLabel
          value={status === 'transferring' ? transferPercent(transfer) / 100 : undefined}
        />
      )}
      {status === 'offering' && unseenBy(transfer.peerJid)}
      {running && !conditions && (
        <p>Не закрывайте Tremzor, не выключайте экран и интернет – файл идёт напрямую без серверов.</p>
      )}
      {status === 'incoming' && (
        <footer className="ui-buttons">
          <Button
            small
            kind="filled"
            icon="download"
            onClick={() => withTransfers((transfers) => transfers.acceptFileOffer(id))}
          >
            Принять и сохранить
          </Button>
          <Button small onClick={() => withTransfers((transfers) => transfers.declineFileOffer(id))}>
            Отклонить
          </Button>
        </footer>
      )}
      {running && (
        <footer className="ui-buttons">
          <Button small aria-expanded={conditions} onClick={() => showConditions(!conditions)}>
            {conditions ? 'Скрыть условия' : 'Условия'}
          </Button>
          <Button small onClick={cancel}>
            Отменить
          </Button>
        </footer>
      )}
      {!finished && conditions && <P2pConditions compact={running} />}
    </Card>
  )
}
