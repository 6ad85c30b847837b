import { type ReactNode, useEffect, useRef, useState } from 'react'
import { Button } from '@/look/controls/Button'
import { Progress } from '@/look/controls/Progress'
import { cachedMediaObjectUrl, hasMediaObjectUrl } from '@/media/download/decryptedMedia'
import { mediaTraceId } from '@/media/download/downloadAndDecrypt'
import { type DecryptedMedia, useDecryptedMediaUrl } from '@/media/players/useDecryptedMediaUrl'
import { ProcessTraceDialog } from '@/media/trace/ProcessTraceDialog'
import './players.css'

interface EncryptedMediaProps {
  url: string
  mime?: string
  /** Downloads only once it is near the visible part of the list. */
  lazy?: boolean
  /** It is drawn as a picture, so its bytes are checked first. */
  picture?: boolean
  /** Nothing is fetched before the user wants to see it: his address and the time would reach the sender. */
  ask?: boolean
  /** Takes the place of what can't be shown: a file to save, or a link. */
  otherwise: (as: 'file' | 'link') => ReactNode
  /** Gets an address that the page can show. */
  children: (src: string) => ReactNode
}

/** How far outside the view a download begins. */
const MARGIN = '350px 0px'

/** Stands in for an attachment until its bytes are downloaded and decrypted. */
export function EncryptedMedia({
  url,
  mime,
  lazy = true,
  picture,
  ask = false,
  otherwise,
  children,
}: EncryptedMediaProps) {
  const gate = useRef<HTMLDivElement>(null)
  const [seen, setSeen] = useState(() => !lazy || hasMediaObjectUrl(url) || !('IntersectionObserver' in window))
  const [traceOpen, setTraceOpen] = useState(false)
  const [wanted, setWanted] = useState(false)
  const allowed = !ask || wanted || cachedMediaObjectUrl(url) !== undefined // what is here needs no fetching
  const media = useDecryptedMediaUrl(allowed ? url : undefined, mime, {
    lazy,
    visible: seen,
    priority: seen,
    picture,
    wanted,
  })
  const src = media.src ?? (media.instead === 'button' && wanted ? url : undefined)

  useEffect(() => {
    if (seen || !gate.current) return
    const observer = new IntersectionObserver(
      (entries) => {
        if (entries.some((entry) => entry.isIntersecting)) setSeen(true)
      },
      { rootMargin: MARGIN, scrollMargin: MARGIN }, // the list scrolls, not the page
    )
    observer.observe(gate.current)
    return () => observer.disconnect()
  }, [seen])

  if (media.instead === 'file' || media.instead === 'link') return otherwise(media.instead)
  return (
    <>
      {src ? (
        children(src)
      ) : (
        <div
          ref={gate}
          className="media-gate"
          title={media.error}
          data-coming={(allowed && !media.instead && (media.loading || !seen)) || undefined}
        >
          {(!allowed || media.instead) && (
            <Button
              icon={picture ? 'image' : 'play'}
              onClick={() => {
                setWanted(true)
                if (media.instead === 'large') media.retry()
              }}
            >
              {media.bytes ? `Показать · ${Math.round(media.bytes / 1024 ** 2)} МБ` : 'Показать'}
            </Button>
          )}
          {allowed && !media.instead && !seen && <span>⏳ Вложение</span>}
          {allowed && !media.instead && seen && <GateState media={media} onShowTrace={() => setTraceOpen(true)} />}
        </div>
      )}
      {traceOpen && <ProcessTraceDialog traceId={mediaTraceId(url)} onClose={() => setTraceOpen(false)} />}
    </>
  )
}

function GateState({ media, onShowTrace }: { media: DecryptedMedia; onShowTrace: () => void }) {
  const { loading, progress, error, failureKind, retry } = media
  const traceButton = (
    <Button kind="plain" onClick={onShowTrace}>
      Посмотреть процесс
    </Button>
  )
  if (loading)
    return (
      <>
        <span>
          <span role="status">🔓 Расшифровка…</span>
          {progress !== undefined && <span aria-hidden> {Math.floor(progress * 100)}%</span>}
        </span>
        <Progress label="Расшифровка" hideLabel value={progress} />
        {traceButton}
      </>
    )
  if (failureKind === 'key')
    return (
      <>
        <span>{error || 'Ключ вложения не подходит'}</span>
        {traceButton}
      </>
    )
  return (
    <>
      <strong>Не удалось расшифровать файл</strong>
      {error && <span>{error}</span>}
      <div className="media-gate-actions">
        <Button icon="refresh" onClick={retry}>
          Повторить
        </Button>
        {traceButton}
      </div>
    </>
  )
}
