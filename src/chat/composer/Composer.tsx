import { type FormEvent, useState } from 'react'
import { requestScrollToBottom } from '@/chat/text/chatEvents'
import type { ChatMessage } from '@/core/session/chatMessage'
import { Field } from '@/look/controls/Field'
import { IconButton } from '@/look/controls/IconButton'
import { sendChatMessage } from '@/xmpp/sending/sendText'

interface ComposerProps {
  /** The chat that is written to. */
  peer: string
  /** Offers the ways to send a text that encryption holds back. */
  onTrustRequired?: (peer: string, message: ChatMessage) => void
}

export function Composer({ peer }: ComposerProps) {
  const [text, setText] = useState('')
  function send(event: FormEvent) {
    event.preventDefault()
    if (!text.trim()) return
    setText('')
    void sendChatMessage(peer, text)
    requestScrollToBottom()
  }
  return (
    <form className="composer" onSubmit={send}>
      <Field
        label="Сообщение"
        hideLabel
        placeholder="Сообщение"
        value={text}
        onChange={(event) => setText(event.target.value)}
      />
      <IconButton type="submit" icon="send" label="Отправить" />
    </form>
  )
}
