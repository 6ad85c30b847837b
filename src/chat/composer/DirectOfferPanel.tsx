import { useState } from 'react'
import { PlaceWarning } from '@/chat/composer/PlaceWarning'
import type { WritingPlace } from '@/chat/drafts/composerDraft'
import { userErrorText } from '@/core/errorText'
import { showFailure } from '@/core/notify/showFailure'
import { showToast } from '@/core/notify/toast'
import { Button } from '@/look/controls/Button'
import { Card } from '@/look/controls/Card'
import { IconButton } from '@/look/controls/IconButton'
import { isCurrentFileOwner, type OutboxFile, withdrawOffer } from '@/media/outbox/fileOutbox'
import { offerWaitingFile } from '@/media/transfer/offerWaiting'
import { P2P_TITLE, P2pConditions } from '@/media/transfer/P2pConditions'
import { formatFileBytes } from '@/media/transfer/transferFormats'

interface DirectOfferPanelProps {
  place: WritingPlace
  offer: OutboxFile
}

/** Asks whether a file shall go directly to the other device. A failed request leaves it open for another try. */
export function DirectOfferPanel({ place, offer }: DirectOfferPanelProps) {
  const [busy, setBusy] = useState(false)
  const { file, name, offered: reason } = offer
  const onClose = () => withdrawOffer(offer)

  async function sendDirectOffer(): Promise<void> {
    setBusy(true)
    try {
      if ((await offerWaitingFile(offer)) && isCurrentFileOwner(place.owner))
        showToast('Запрос прямой передачи отправлен собеседнику')
    } catch (error) {
      if (isCurrentFileOwner(place.owner)) showFailure(error, userErrorText(error, 'Не удалось начать прямую передачу'))
    } finally {
      setBusy(false)
    }
  }

  return (
    <Card className="direct-offer" aria-label={P2P_TITLE}>
      <header>
        <h3>{P2P_TITLE}</h3>
        <IconButton icon="close" label="Отмена" disabled={busy} onClick={onClose} />
      </header>
      <p className="ui-cut" title={name}>
        {`${name} · ${formatFileBytes(file.size)}`}
      </p>
      {reason && <p>{reason}</p>}
      <PlaceWarning files={[offer]} />
      <P2pConditions />
      <footer>
        <Button small kind="plain" disabled={busy} onClick={onClose}>
          Отмена
        </Button>
        <Button small kind="filled" busy={busy} onClick={() => void sendDirectOffer()}>
          {busy ? 'Отправляем запрос…' : 'Отправить напрямую (P2P)'}
        </Button>
      </footer>
    </Card>
  )
}
