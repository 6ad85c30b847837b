import { useEffect, useRef, useState } from 'react'
import { callReportLines, callReportText, onCallReport } from '@/calls/report/callReport'
import { userErrorText } from '@/core/errorText'
import { bareJid } from '@/core/jid'
import { showToast } from '@/core/notify/toast'
import { useSession } from '@/core/session/sessionStore'
import { copyText } from '@/core/window/copyText'
import { Button } from '@/look/controls/Button'
import { IconButton } from '@/look/controls/IconButton'
import { useBusy } from '@/look/controls/useBusy'
import { SendToDevelopersButton } from '@/media/ports'
import { sendChatMessage } from '@/xmpp/sending/sendText'
import './report.css'

/** The steps of the call; many may come in one frame. */
function useReportLines() {
  const [lines, setLines] = useState(callReportLines)
  useEffect(() => {
    let frame = 0
    const stop = onCallReport(() => {
      cancelAnimationFrame(frame)
      frame = requestAnimationFrame(() => setLines(callReportLines()))
    })
    return () => {
      stop()
      cancelAnimationFrame(frame)
    }
  }, [])
  return lines
}

/** What happened in the last call, step by step, to read and to pass on. */
export function CallReportPanel({ onClose }: { onClose?: () => void }) {
  const lines = useReportLines()
  const own = useSession(({ jid }) => bareJid(jid))
  const [saving, watch] = useBusy()
  const list = useRef<HTMLOListElement>(null)
  useEffect(() => {
    // Newer browsers answer a promise, which React would take for a way to undo the effect.
    list.current?.scrollTo({ top: list.current.scrollHeight })
  }, [lines])

  const save = async () => {
    try {
      await sendChatMessage(own, callReportText())
      showToast('Отчёт отправлен в Избранное')
    } catch (error) {
      showToast(`Не отправилось: ${userErrorText(error)}`)
    }
  }
  return (
    <section className="call-report" aria-label="Отчёт о звонке">
      <header>
        <h3>Отчёт о звонке</h3>
        {onClose && <IconButton icon="close" label="Закрыть отчёт" onClick={onClose} />}
      </header>
      {lines.length === 0 ? (
        <p className="call-report-empty">Пока пусто. Позвоните – тут появится каждый шаг соединения.</p>
      ) : (
        <ol ref={list} tabIndex={0}>
          {lines.map(({ t, level, text }, i) => (
            <li key={i} className={`call-report-${level}`}>
              <time>{(t / 1000).toFixed(1)}s</time>
              <span>{text}</span>
            </li>
          ))}
        </ol>
      )}
      <footer>
        <Button small icon="copy" onClick={() => void copyText(callReportText(), 'Отчёт скопирован')}>
          Скопировать
        </Button>
        {own && (
          <Button small icon="star" busy={saving} onClick={() => void watch(save())}>
            В Избранное
          </Button>
        )}
        <SendToDevelopersButton
          kind={lines.some(({ text }) => /видео|video/i.test(text)) ? 'video-call' : 'call'}
          title="Отчёт о звонке"
          getText={callReportText}
          withAppLog
        />
      </footer>
    </section>
  )
}
