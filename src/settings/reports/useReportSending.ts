import { useRef, useState } from 'react'
import { type ReportRequest, sendDevReport } from '@/settings/reports/developerReport'

export interface ReportButtonProps extends Omit<ReportRequest, 'text'> {
  /** Read at the press: what is reported may grow meanwhile. */
  getText: () => string
}

/** What a button that sends a report says and does. Once the report is there, it can't be sent again. */
export function useReportSending({ getText, ...report }: ReportButtonProps) {
  const [state, setState] = useState<'idle' | 'sending' | 'sent' | 'failed'>('idle')
  const [error, setError] = useState('')
  const running = useRef(false)
  const send = async () => {
    if (running.current) return
    running.current = true
    setState('sending')
    setError('')
    let text = ''
    try {
      text = getText()
    } catch {
      text = 'нет подробностей'
    }
    const result = await sendDevReport({ ...report, text })
    running.current = result.ok
    setError(result.error ?? '')
    setState(result.ok ? 'sent' : 'failed')
  }
  return {
    send: () => void send(),
    sending: state === 'sending',
    thanks: state === 'sent' ? 'Спасибо Вам 🪐' : undefined,
    label: state === 'sending' ? 'Отправляю…' : 'Отправить разработчикам',
    failure: state === 'failed' ? error || 'Не отправилось' : undefined,
  }
}
