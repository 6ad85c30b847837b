import { useEffect, useReducer, useState, useSyncExternalStore } from 'react'
import type { ProcessTrace, TraceStepKind } from '@/core/traces/processTrace'
import { onTrace, traceGet } from '@/core/traces/processTraces'
import { traceText } from '@/core/traces/traceText'
import { copyTextQuietly } from '@/core/window/copyText'
import { Button } from '@/look/controls/Button'
import { Notice } from '@/look/controls/Notice'
import { Dialog } from '@/look/dialogs/Dialog'
import { DOWNLOAD_TRACE_PREFIX } from '@/media/download/saveAttachment'
import { SendToDevelopersButton } from '@/media/ports'
import './trace.css'

const traceMarks: Record<TraceStepKind, string> = { info: '·', ok: '✓', warn: '!', error: '✕' }

const RECOVERY_NOTES = {
  waiting: 'Запрос сохранён. Ждём защищённую копию с устройства отправителя.',
  failed: 'Последний запрос на восстановление не удался.',
  expired: 'Срок ожидания ответа истёк.',
}

interface ProcessTraceDialogProps {
  traceId: string
  /** How the request for another copy of a message that couldn't be decrypted stands. */
  recovery?: keyof typeof RECOVERY_NOTES
  onClose: () => void
}

/** The trace as it grows; drawn once a second too, for its clock. */
function useTrace(id: string): ProcessTrace | undefined {
  const [, tick] = useReducer((count: number) => count + 1, 0)
  useEffect(() => {
    const timer = setInterval(tick, 1000)
    return () => clearInterval(timer)
  }, [])
  return useSyncExternalStore(
    (changed) => onTrace((changedId) => changedId === id && changed()),
    () => traceGet(id),
  )
}

const secondsSince = ({ startedAt }: ProcessTrace, time: number) => `${((time - startedAt) / 1000).toFixed(1)}с`

function outcomeOf(trace: ProcessTrace): string {
  const { finishedAt, ok } = trace
  if (finishedAt === undefined) return `Ещё идёт, прошло ${secondsSince(trace, Date.now())}`
  return `${ok ? 'Готово за' : 'Не получилось за'} ${secondsSince(trace, finishedAt)}`
}

function CopyButton({ traceId }: { traceId: string }) {
  const [copied, setCopied] = useState(false)
  useEffect(() => {
    if (!copied) return
    const timer = setTimeout(() => setCopied(false), 1800)
    return () => clearTimeout(timer)
  }, [copied])
  return (
    <Button icon="copy" onClick={() => void copyTextQuietly(traceText(traceId)).then(setCopied)}>
      {copied ? 'Скопировано' : 'Скопировать'}
    </Button>
  )
}

/** What a download, a save or a decryption did, step by step. */
export function ProcessTraceDialog({ traceId, recovery, onClose }: ProcessTraceDialogProps) {
  const trace = useTrace(traceId)
  const isDownload = traceId.startsWith(DOWNLOAD_TRACE_PREFIX)
  const fallbackTitle = isDownload ? 'Диагностика скачивания' : 'Процесс расшифровки'
  const note = recovery && <Notice>{RECOVERY_NOTES[recovery]}</Notice>
  const common = { label: fallbackTitle, closeLabel: 'Закрыть журнал', onClose, wide: true }
  if (!trace)
    return (
      <Dialog title={fallbackTitle} {...common}>
        <p>
          {isDownload
            ? 'Запись не сохранилась. Повторите скачивание, чтобы записать новый отчёт.'
            : 'Причина сбоя для этого сообщения не записана.'}
        </p>
        {note}
      </Dialog>
    )
  const isMedia = traceId.startsWith('media:')
  return (
    <Dialog
      title={trace.title || fallbackTitle}
      {...common}
      actions={
        <>
          <span className="trace-outcome">{outcomeOf(trace)}</span>
          <CopyButton traceId={traceId} />
          <SendToDevelopersButton
            kind={isMedia ? 'media' : 'omemo'}
            title={trace.title}
            getText={() => traceText(traceId)}
            extra={isMedia ? { traceId: traceId.slice(0, 12) } : undefined} // the whole id holds the link with its key
            withAppLog={isMedia}
          />
        </>
      }
    >
      <ol className="trace-steps">
        {trace.steps.map(({ at, kind, text, detail }, index) => (
          <li key={index} className={`trace-step trace-${kind}`}>
            <span aria-hidden>{traceMarks[kind]}</span>
            <time>+{secondsSince(trace, at)}</time>
            <span>
              {text}
              {detail && <em>{detail}</em>}
            </span>
          </li>
        ))}
      </ol>
      {note}
    </Dialog>
  )
}
