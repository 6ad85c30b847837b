import { useEffect, useRef } from 'react'
import { showToast } from '@/core/notify/toast'
import { sendDeskChat } from '@/link/desk/deskChat'
import { useDeskState } from '@/link/desk/deskState'
import { Button } from '@/look/controls/Button'
import { Field } from '@/look/controls/Field'

interface SessionChatProps {
  draft: string
  onDraft: (draft: string) => void
  /** Shown while there are no lines. */
  empty?: string
}

export function SessionChat({ draft, onDraft, empty }: SessionChatProps) {
  const lines = useDeskState((desk) => desk.chat)
  const log = useRef<HTMLDivElement>(null)
  useEffect(() => {
    if (log.current) log.current.scrollTop = log.current.scrollHeight
  }, [lines])

  const send = () => {
    const problem = sendDeskChat(draft)
    if (problem) showToast(problem)
    else onDraft('')
  }
  return (
    <div className="link-chat">
      {lines.length === 0 ? (
        empty && <p className="ui-hint">{empty}</p>
      ) : (
        <div ref={log} className="link-chat-log" role="log">
          {lines.map(({ from, text, at }, place) => (
            <p key={`${at} ${place}`} className={from === 'me' ? 'link-chat-own' : undefined} dir="auto">
              {text}
            </p>
          ))}
        </div>
      )}
      <form
        onSubmit={(event) => {
          event.preventDefault()
          send()
        }}
      >
        <Field
          label="Сообщение в сеанс"
          hideLabel
          placeholder="Сообщение в сеанс"
          maxLength={2000}
          value={draft}
          onChange={(event) => onDraft(event.currentTarget.value)}
        />
        <Button type="submit">Отправить</Button>
      </form>
    </div>
  )
}
