import { useEffect, useRef, useState } from 'react'
import { bareJid } from '@/core/jid'
import { IconButton } from '@/look/controls/IconButton'
import { Progress } from '@/look/controls/Progress'
import { Icon } from '@/look/icons/Icon'
import { type SendLogLine, type SendProgress, sendProgressStore } from '@/xmpp/sending/sendProgress'
import './widgets.css'

const BADGES: Record<SendLogLine['kind'], string> = { ok: 'OK', err: 'ERR', warn: 'WARN', info: 'INFO' }

/** What happened to the last message, step by step. */
function SendLog({ chat, lines }: { chat: string; lines: readonly SendLogLine[] }) {
  const list = useRef<HTMLOListElement>(null)
  useEffect(() => {
    if (list.current) list.current.scrollTop = list.current.scrollHeight
  }, [lines.length])
  return (
    <div className="send-log">
      <h3>Технические логи отправки (XMPP + OMEMO)</h3>
      <small>{chat}</small>
      <ol ref={list} tabIndex={0}>
        {lines.map(({ id, time, kind, text }) => (
          <li key={id}>
            <time>{time}</time>
            <b className={`send-log-${kind}`}>{BADGES[kind]}</b>
            <span>{text}</span>
          </li>
        ))}
      </ol>
    </div>
  )
}

interface SendStatusBarProps {
  peer: string
  onRetry: (messageId?: string) => void
}

/** Why the last text of a chat didn't leave. It stays until the user closes it or sends again. */
export function SendStatusBar({ peer, onRetry }: SendStatusBarProps) {
  const chat = bareJid(peer)
  const failed = sendProgressStore(({ byChat }) => (byChat[chat]?.stage === 'error' ? byChat[chat] : undefined))
  return failed ? <FailedSend key={chat} chat={chat} send={failed} onRetry={onRetry} /> : null
}

function FailedSend({
  chat,
  send: { title, detail, progress, logs, lastMessageId },
  onRetry,
}: Omit<SendStatusBarProps, 'peer'> & { chat: string; send: SendProgress }) {
  const [open, setOpen] = useState(false)
  return (
    <section className="send-status" aria-label={title}>
      <div className="send-status-line">
        <span title={`Орбита: ${title}`}>
          <Icon name="planet-status" />
        </span>
        <p role="status">
          <strong>{title}</strong>
          {detail && <span title={detail}>{detail}</span>}
        </p>
        {logs.length > 0 && (
          <IconButton
            icon="notes"
            label={open ? 'Скрыть логи' : 'Показать логи'}
            title={open ? 'Скрыть технические логи' : 'Показать логи отправки'}
            aria-expanded={open}
            onClick={() => setOpen(!open)}
          >
            <small>{logs.length}</small>
          </IconButton>
        )}
        <IconButton icon="refresh" label="Отправить снова" onClick={() => onRetry(lastMessageId)} />
        <IconButton
          icon="close"
          label="Закрыть статус отправки"
          title="Закрыть"
          onClick={() => sendProgressStore.getState().clear(chat)}
        />
      </div>
      {progress !== undefined && <Progress label={title} hideLabel value={progress / 100} />}
      {open && <SendLog chat={chat} lines={logs} />}
    </section>
  )
}
