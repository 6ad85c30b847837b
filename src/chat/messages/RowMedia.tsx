import { useState } from 'react'
import type { MessageRowProps } from '@/chat/messages/rowContract'
import { linkifyText } from '@/chat/text/linkify'
import { isSmallTextLink } from '@/chat/text/smallTextLink'
import { type ChatMessage, isWhisper, writerOf } from '@/core/session/chatMessage'
import { writerInRoom } from '@/core/session/roomAuthor'
import { useSession } from '@/core/session/sessionStore'
import { Progress } from '@/look/controls/Progress'
import { Icon } from '@/look/icons/Icon'
import { downloadJobKey, downloadPercent, downloadPhaseLabel, useDownloadJobs } from '@/media/download/downloadJobs'
import { EncryptedMedia } from '@/media/players/EncryptedMedia'
import { noteSpeaking } from '@/media/players/usePlayback'
import { VideoNotePlayer } from '@/media/players/VideoNotePlayer'
import { VoicePlayer } from '@/media/players/VoicePlayer'
import { isKnownPerson } from '@/xmpp/roster/knownPeople'
import { getBlobUrl } from '@/xmpp/sending/sentPreviews'
import './attachments.css'

/** Key of the message's download, as long as it has something to download. */
export const downloadKeyOf = (peer: string, message: ChatMessage): string | undefined =>
  message.mediaUrl && !message.retracted ? downloadJobKey(peer, message) : undefined

const WEBM = /\.webm$/i

/** The kind by which an attachment is shown. A sticker may come as a plain picture, known by its name only. */
function shownKind({ mediaKind, mediaUrl = '', fileName = '' }: ChatMessage) {
  const named = /sticker/i.test(fileName) || /sticker/i.test(mediaUrl)
  return named && mediaKind !== 'audio' && mediaKind !== 'videonote' ? 'sticker' : mediaKind
}

const isMoving = ({ mime, mediaUrl = '', fileName = '' }: ChatMessage) =>
  mime?.startsWith('video/') || WEBM.test(mediaUrl.split('?', 1)[0]!) || WEBM.test(fileName)

interface StickerProps {
  source: string
  message: ChatMessage
  onError: () => void
}

function Sticker({ source, message, onError }: StickerProps) {
  return isMoving(message) ? (
    <video className="msg-sticker" src={source} autoPlay loop muted playsInline onError={onError} />
  ) : (
    <img className="msg-sticker" src={source} alt="sticker" onError={onError} />
  )
}

interface MessageImageProps {
  source: string
  name?: string
  onOpen: () => void
  /** Shows something else in its place. */
  onError?: () => void
}

function MessageImage({ source, name, onOpen, onError }: MessageImageProps) {
  const [failed, setFailed] = useState<string>()
  if (failed === source)
    return (
      <div className="msg-lost" role="note" aria-label={name ? `Фото недоступно: ${name}` : 'Фото недоступно'}>
        <Icon name="image" size={24} />
        <div>
          <strong>Фото недоступно</strong>
          {name && <p>{name}</p>}
          <p>Файла больше нет на сервере. Можно попросить прислать заново.</p>
        </div>
      </div>
    )
  return (
    <button type="button" className="msg-image" onClick={onOpen}>
      <img src={source} alt={name || 'Фото'} onError={onError ?? (() => setFailed(source))} />
    </button>
  )
}

function DownloadStatus({ downloadKey }: { downloadKey: string }) {
  const job = useDownloadJobs(({ jobs }) => jobs.get(downloadKey))
  if (!job) return null
  const label = downloadPhaseLabel(job.progress)
  const percent = downloadPercent(job.progress)
  return (
    <Progress
      label={label}
      value={percent === undefined ? undefined : percent / 100}
      detail={percent === undefined ? undefined : `${percent}%`}
    />
  )
}

interface FileAttachmentButtonProps {
  downloadKey: string
  message: ChatMessage
  onDownload: () => void
}

function FileAttachmentButton({ downloadKey, message, onDownload }: FileAttachmentButtonProps) {
  const running = useDownloadJobs(({ jobs }) => jobs.has(downloadKey))
  const { fileName, fileSize, encrypted } = message
  return (
    <button
      type="button"
      className="msg-file"
      title={running ? 'Вложение скачивается' : 'Скачать вложение'}
      aria-disabled={running || undefined}
      onClick={onDownload}
    >
      <span className="msg-file-icon">
        <Icon name="attach" />
      </span>
      <span>
        <span className="msg-file-name">{fileName || 'Файл'}</span>
        <span className="msg-file-size">
          <span className="ui-unseen"> · </span>
          {fileSize ? `${Math.max(1, Math.round(fileSize / 1024))} КБ` : null}
          {encrypted && (
            <>
              {fileSize ? ' · ' : null}
              <Icon name="lock" size={12} />
            </>
          )}
        </span>
      </span>
    </button>
  )
}

/** Whoever the user has nothing to do with would learn his address, and when he looks. */
function isFromStranger(room: string | undefined, message: ChatMessage) {
  const { mine, from } = message
  if (mine) return false
  if (isWhisper(message)) return true // nothing proves who wrote it
  return !isKnownPerson(room ? writerInRoom(useSession.getState(), room, message) : (writerOf(message) ?? from), room)
}

/** The attachment of a message: a picture, a player or a button to save it. */
export function RowMedia({ chat, message }: Pick<MessageRowProps, 'chat' | 'message'>) {
  const { mediaUrl, mime, fileName } = message
  // What is no picture, such as "stickers.zip", or none that this device can draw, can at least be saved.
  const [undrawable, setUndrawable] = useState(false)
  const ask = useSession(() => isFromStranger(chat.isRoom ? chat.peer : undefined, message))
  const key = downloadKeyOf(chat.peer, message)
  if (!key || !mediaUrl) return null
  const preview = message.mine ? getBlobUrl(message.id) : undefined
  const url = preview ?? mediaUrl

  const file = () =>
    isSmallTextLink(message) ? null : (
      <FileAttachmentButton downloadKey={key} message={message} onDownload={() => chat.actions.download(message)} />
    )
  const shown = {
    url,
    mime,
    ask,
    otherwise: (as: 'file' | 'link') =>
      as === 'file' ? file() : <span className="msg-text">{linkifyText(mediaUrl)}</span>,
  }

  const content = () => {
    switch (undrawable ? 'file' : shownKind(message)) {
      case 'sticker':
        return (
          <EncryptedMedia {...shown} picture={!isMoving(message)}>
            {(source) => <Sticker source={source} message={message} onError={() => setUndrawable(true)} />}
          </EncryptedMedia>
        )
      case 'videonote':
        return (
          <EncryptedMedia {...shown} mime={mime || 'video/webm'}>
            {(source) => <VideoNotePlayer src={source} />}
          </EncryptedMedia>
        )
      case 'image':
        return (
          <EncryptedMedia {...shown} picture>
            {(source) => (
              <MessageImage
                source={source}
                name={fileName}
                onOpen={() => chat.actions.openImage(source, fileName)}
                onError={source === preview ? () => setUndrawable(true) : undefined}
              />
            )}
          </EncryptedMedia>
        )
      case 'video':
        return (
          <EncryptedMedia {...shown}>
            {(source) => (
              <video
                className="msg-video"
                src={source}
                controls
                playsInline
                onPlay={({ currentTarget }) => noteSpeaking(currentTarget)}
                // A web address may fail for a moment only; decrypted bytes that don't play here never will.
                onError={() => source.startsWith('blob:') && setUndrawable(true)}
              />
            )}
          </EncryptedMedia>
        )
      case 'audio':
        return <EncryptedMedia {...shown}>{(source) => <VoicePlayer src={source} />}</EncryptedMedia>
      case 'file':
        return file()
      default:
        return null
    }
  }
  return (
    <div className="msg-media">
      {content()}
      <DownloadStatus downloadKey={key} />
    </div>
  )
}
