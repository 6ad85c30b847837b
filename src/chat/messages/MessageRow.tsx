import { memo } from 'react'
import { formatHourMinute } from '@/chat/list/timeLabels'
import { DeliveryMark } from '@/chat/messages/DeliveryMark'
import { deliveryState } from '@/chat/messages/deliveryState'
import { senderOf } from '@/chat/messages/listModel'
import { linkifyText } from '@/chat/text/linkify'
import type { ChatMessage } from '@/core/session/chatMessage'
import { messageDomId, messageIdentity } from '@/core/session/messageOrder'
import { Button } from '@/look/controls/Button'
import { useTextOutbox } from '@/xmpp/outbox/outboxStore'

/** What all rows of a list share. Replaced whole when any of it changes, so it must not change often. */
export interface RowChat {
  peer: string
  isRoom: boolean
  onTrustRequired?: (peer: string, message: ChatMessage) => void
}

interface MessageRowProps {
  chat: RowChat
  message: ChatMessage
  /** Joins the bubble above. */
  followUp: boolean
}

export const MessageRow = memo(function MessageRow({ chat, message, followUp }: MessageRowProps) {
  const { id, mine } = message
  const phase = useTextOutbox((outbox) => (mine ? outbox.phase[id] : undefined))
  const waitsForTrust = useTextOutbox((outbox) => mine && Boolean(outbox.trustPending[id]))
  const state = deliveryState(message, { isGroup: chat.isRoom, phase })
  return (
    <div
      id={messageDomId(message)}
      className={`msg${mine ? ' msg-own' : ''}${followUp ? ' msg-follow' : ''}`}
      data-msg-id={id}
      data-msg-key={messageIdentity(message)}
      data-msg-from={senderOf(message)}
      data-msg-jid={message.from}
    >
      <div className="msg-bubble">
        <span className="msg-text">{linkifyText(message.body)}</span>
        <span className="msg-stamp">
          {formatHourMinute(message.ts)}
          {state && <DeliveryMark state={state} error={message.sendError} />}
        </span>
      </div>
      {waitsForTrust && chat.onTrustRequired && (
        <div className="msg-block">
          <span>Сообщение ждёт проверки устройств</span>
          <Button icon="lock" onClick={() => chat.onTrustRequired?.(chat.peer, message)}>
            Варианты отправки
          </Button>
        </div>
      )}
    </div>
  )
})
