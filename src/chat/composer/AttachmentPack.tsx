import { useState } from 'react'
import {
  formatFileSize,
  type PendingAttachment,
  removePendingAttachment,
  setPendingAttachmentMode,
} from '@/chat/drafts/pendingAttachments'
import { Button } from '@/look/controls/Button'
import { IconButton } from '@/look/controls/IconButton'
import { Icon } from '@/look/icons/Icon'

function Preview({ name, mime, previewUrl, spoken }: PendingAttachment) {
  const [broken, setBroken] = useState<string>() // not every picture or film is one that this device can show
  if (previewUrl && previewUrl !== broken) {
    const preview = { src: previewUrl, title: name, onError: () => setBroken(previewUrl) }
    return mime.startsWith('image/') ? <img {...preview} alt={name} /> : <video {...preview} muted playsInline />
  }
  return (
    <span className="attachment-file" title={name}>
      <Icon name={spoken ? 'mic' : 'attach'} />
      <span>{name}</span>
    </span>
  )
}

interface AttachmentPackProps {
  attachments: readonly PendingAttachment[]
  disabled: boolean
  /** Sends the only file past the server, where that is possible. */
  onDirect?: (attachment: PendingAttachment) => void
}

/** The files that go with the next message. */
export function AttachmentPack({ attachments, disabled, onDirect }: AttachmentPackProps) {
  const open = attachments.filter(({ queued }) => !queued)
  const asFiles = (open.length > 0 ? open : attachments).some(({ mode }) => mode === 'file')
  const size = formatFileSize(attachments.reduce((sum, attachment) => sum + attachment.size, 0))
  const [only, ...others] = attachments
  return (
    <section className="attachments" aria-label="Вложения">
      <ul>
        {attachments.map((attachment, index) => (
          <li key={index} className={`attachment${attachment.queued ? ' attachment-waits' : ''}`}>
            <Preview {...attachment} />
            {attachment.queued && (
              <span className="attachment-queued" title="Отправим сами, как только получится">
                ждёт
              </span>
            )}
            <IconButton
              className="attachment-remove"
              icon="close"
              label="Убрать"
              size={14}
              disabled={disabled}
              onClick={() => removePendingAttachment(attachment)}
            />
          </li>
        ))}
      </ul>
      <p>
        {`${attachments.length} · ${size} · ${asFiles ? 'без сжатия' : 'сжать'}`}
        {open.length > 0 && (
          <Button
            small
            kind="plain"
            disabled={disabled}
            onClick={() => setPendingAttachmentMode(attachments, asFiles ? 'auto' : 'file')}
          >
            {asFiles ? 'Сжать' : 'Без сжатия'}
          </Button>
        )}
        {onDirect && only && others.length === 0 && (
          <Button
            small
            kind="plain"
            title="Отправить напрямую между устройствами без серверов (P2P)"
            disabled={disabled}
            onClick={() => onDirect(only)}
          >
            Напрямую (P2P)
          </Button>
        )}
      </p>
    </section>
  )
}
