import { type KeyboardEvent, useLayoutEffect, useRef, useState } from 'react'
import { formatHourMinute } from '@/chat/list/timeLabels'
import { isSendKey } from '@/core/settings/enterKey'
import { useView, useViewField } from '@/domvara/screen/screenView'
import { useShuttle } from '@/domvara/screen/useShuttle'
import type { ShuttleChatMessage } from '@/domvara/state/records'
import { sendChat } from '@/domvara/talk/channelChat'
import { mentionsName } from '@/domvara/talk/mentions'
import { Button } from '@/look/controls/Button'
import { Card } from '@/look/controls/Card'
import { TextArea } from '@/look/controls/Field'

interface MessageProps {
  message: ShuttleChatMessage
  answered?: ShuttleChatMessage
  isMine: boolean
  ownName: string
  onAnswer: () => void
}

function Message({ message, answered, isMine, ownName, onAnswer }: MessageProps) {
  const { name, text, at } = message
  const mentioned = !isMine && mentionsName(text, ownName)
  const form = isMine ? ' household-mine' : mentioned ? ' household-mention' : ''
  return (
    <li className={`household-message${form}`}>
      <header>
        <strong>
          {name}
          {isMine && ' (вы)'}
        </strong>
        <time dateTime={new Date(at).toISOString()}>{formatHourMinute(at)}</time>
        <Button small kind="plain" onClick={onAnswer}>
          Ответить
        </Button>
      </header>
      {answered && (
        <blockquote>
          {answered.name}: {answered.text.slice(0, 120)}
        </blockquote>
      )}
      <p>{text}</p>
    </li>
  )
}

function MessageList({ onAnswer }: { onAnswer: (message: ShuttleChatMessage) => void }) {
  const { chat, selfId, displayName } = useShuttle((state) => ({
    chat: state.chat,
    selfId: state.selfId,
    displayName: state.displayName,
  }))
  const list = useRef<HTMLUListElement>(null)
  const newest = chat.at(-1)?.id // their number stays the same once the oldest ones go
  useLayoutEffect(() => {
    if (list.current && newest) list.current.scrollTop = list.current.scrollHeight
  }, [newest])
  if (chat.length === 0)
    return (
      <p className="ui-hint">
        Сообщений пока нет. Их видят все в каюте; новичку придут последние от тех, кто уже здесь.
      </p>
    )
  const byId = new Map(chat.map((message) => [message.id, message]))
  return (
    <ul ref={list} className="household-chat" aria-live="polite" tabIndex={0} aria-label="Сообщения">
      {chat.map((message) => (
        <Message
          key={message.id}
          message={message}
          answered={message.replyTo === null ? undefined : byId.get(message.replyTo)}
          isMine={message.from === selfId}
          ownName={displayName}
          onAnswer={() => onAnswer(message)}
        />
      ))}
    </ul>
  )
}

interface ComposeProps {
  answering: ShuttleChatMessage | null
  onAnswered: () => void
}

/** By itself: a key press must not draw all messages anew. */
function Compose({ answering, onAnswered }: ComposeProps) {
  const { report, messageField } = useView()
  const [draft, setDraft] = useViewField('message')
  const send = () =>
    report(sendChat(draft, answering?.id ?? null), undefined, () => {
      setDraft('')
      onAnswered()
    })
  const sendByKey = (event: KeyboardEvent) => {
    if (!isSendKey(event.nativeEvent)) return
    event.preventDefault()
    send()
  }
  return (
    <div className="household-line household-compose">
      <TextArea
        ref={messageField}
        label="Сообщение в каюту"
        hideLabel
        placeholder="Сообщение в каюту · @имя, чтобы упомянуть"
        rows={2}
        maxLength={2000}
        value={draft}
        onChange={(event) => setDraft(event.target.value)}
        onKeyDown={sendByKey}
      />
      <Button disabled={draft.trim() === ''} onClick={send}>
        Отправить
      </Button>
    </div>
  )
}

/** What the people of the channel write. */
export function ChannelChat() {
  const { messageField } = useView()
  const [answering, setAnswering] = useState<ShuttleChatMessage | null>(null)
  return (
    <Card title="Чат каюты">
      <MessageList
        onAnswer={(message) => {
          setAnswering(message)
          messageField.current?.focus()
        }}
      />
      {answering && (
        <p className="household-answering">
          <span>
            Ответ {answering.name}: «{answering.text.slice(0, 60)}»{' '}
          </span>
          <Button small kind="plain" onClick={() => setAnswering(null)}>
            Отменить
          </Button>
        </p>
      )}
      <Compose answering={answering} onAnswered={() => setAnswering(null)} />
    </Card>
  )
}
