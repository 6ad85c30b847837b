import { useCallback, useEffect, useLayoutEffect, useRef, useState } from 'react'
import { PlaceWarning } from '@/chat/composer/PlaceWarning'
import { addressed, keepPack } from '@/chat/composer/sendAttachments'
import { offerRecording } from '@/chat/composer/voiceMessage'
import type { WritingPlace } from '@/chat/drafts/composerDraft'
import {
  formatFileSize,
  type PendingAttachment,
  getPendingAttachments,
  removePendingAttachment,
  setPendingAttachmentMode,
} from '@/chat/drafts/pendingAttachments'
import { makeId } from '@/core/ids'
import { Button } from '@/look/controls/Button'
import { IconButton } from '@/look/controls/IconButton'
import { Icon } from '@/look/icons/Icon'
import {
  holdFile,
  offerDirectly,
  type OutboxFile,
  sendFiles,
  sendRefusedAs,
  takeBackFile,
} from '@/media/outbox/fileOutbox'
import { usePlayback } from '@/media/players/usePlayback'
import { applyAudioOutput } from '@/media/ports'

/** Nobody remembers after a call how far he had got. */
function ListenButton({ recording }: { recording: Blob }) {
  const audio = useRef<HTMLAudioElement>(null)
  const { playing, toggle } = usePlayback(audio, 1, 1)
  useEffect(() => {
    const element = audio.current!
    const url = URL.createObjectURL(recording)
    element.src = url
    applyAudioOutput(element)
    return () => URL.revokeObjectURL(url)
  }, [recording])
  return (
    <>
      <audio ref={audio} />
      <IconButton icon={playing ? 'pause' : 'play'} label={playing ? 'Пауза' : 'Слушать'} onClick={toggle} />
    </>
  )
}

function Preview({ file, name, mime, spoken }: Pick<OutboxFile, 'file' | 'name' | 'mime' | 'spoken'>) {
  const [broken, setBroken] = useState<Blob>() // not every picture or film is one that this device can show
  const show = useCallback(
    (picture: HTMLImageElement | HTMLVideoElement | null) => {
      if (!picture) return
      const url = URL.createObjectURL(file)
      picture.src = url
      return () => URL.revokeObjectURL(url)
    },
    [file],
  )
  if (/^(image|video)\//.test(mime) && file !== broken) {
    const preview = { ref: show, title: name, onError: () => setBroken(file) }
    return mime.startsWith('image/') ? <img {...preview} alt={name} /> : <video {...preview} muted playsInline />
  }
  return (
    <span className="attachment-file" title={name}>
      {spoken ? <ListenButton recording={file} /> : <Icon name="attach" />}
      <span>{spoken ? 'Запись' : name}</span>
    </span>
  )
}

interface AttachmentPackProps {
  place: WritingPlace
  /** What was sent here and hasn't left. */
  sent: readonly OutboxFile[]
  /** What goes with the next message. */
  picked: readonly PendingAttachment[]
  disabled: boolean
  /** Whether there is another device to which a file can go past the server. */
  canGoDirectly: boolean
}

const isPhotoOrFilm = ({ mime, mediaKind }: OutboxFile) =>
  /^(image|video)\//.test(mime) && (!mediaKind || mediaKind === 'file')

/** A file that has left moves the others up, perhaps just as somebody presses one of them. */
const MOVED_MS = 500

/** The files above the field: those that were picked, and those that have yet to leave. */
export function AttachmentPack({ place, sent, picked, disabled, canGoDirectly }: AttachmentPackProps) {
  const refused = sent.filter((file) => file.held && isPhotoOrFilm(file))
  const asFiles = picked.some(({ mode }) => mode === 'file') || refused.some(({ asPicked }) => asPicked)
  // One list: a picture stays where it is when it is sent.
  const files = [
    ...sent.map((file) => ({
      ...file,
      waits: !file.held && file.error !== '',
      remove() {
        takeBackFile(file)
        if (file.spoken) offerRecording(() => ({ ...file, messageId: makeId('m') }))
      },
      offer: () => offerDirectly(file),
    })),
    ...picked.map((attachment) => ({
      ...attachment,
      asPicked: attachment.mode === 'file',
      spoken: false,
      waits: false,
      remove: () => removePendingAttachment(place.chat, attachment),
      offer() {
        const meant = addressed(place, attachment)
        removePendingAttachment(place.chat, attachment)
        holdFile(meant)
        offerDirectly(meant)
      },
    })),
  ]
  const brokenOff = sent.filter(({ held, spoken }) => held && spoken)
  const size = formatFileSize(files.reduce((sum, { file }) => sum + file.size, 0))
  const [only, ...others] = files
  const movedAt = useRef(-Infinity)
  useLayoutEffect(() => {
    movedAt.current = performance.now()
  }, [sent.length])

  function changeMode(): void {
    setPendingAttachmentMode(place.chat, asFiles ? 'auto' : 'file')
    keepPack(place, getPendingAttachments(place.chat))
    for (const { messageId } of refused) sendRefusedAs(messageId, !asFiles)
  }

  return (
    <section className="attachments" aria-label="Вложения">
      <ul>
        {files.map((file, index) => (
          <li key={index} className={`attachment${file.waits ? ' attachment-waits' : ''}`}>
            <Preview {...file} />
            {file.waits && (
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
              data-farewell={others.length > 0 ? undefined : ''} // the chat moves there
              onClick={() => performance.now() - movedAt.current >= MOVED_MS && file.remove()}
            />
          </li>
        ))}
      </ul>
      <PlaceWarning files={files} />
      <p>
        {`${files.length} · ${size} · ${asFiles ? 'без сжатия' : 'сжать'}`}
        {picked.length + refused.length > 0 && (
          <Button className="attachments-other" small kind="plain" disabled={disabled} onClick={changeMode}>
            {asFiles ? 'Сжать' : 'Без сжатия'}
          </Button>
        )}
        {brokenOff.length > 0 && (
          <Button small kind="plain" disabled={disabled} onClick={() => void sendFiles(brokenOff)}>
            Отправить запись
          </Button>
        )}
        {canGoDirectly && only && !only.spoken && others.length === 0 && (
          <Button
            className="attachments-other"
            small
            kind="plain"
            title="Отправить напрямую между устройствами без серверов (P2P)"
            disabled={disabled}
            onClick={only.offer}
          >
            Напрямую (P2P)
          </Button>
        )}
      </p>
    </section>
  )
}
