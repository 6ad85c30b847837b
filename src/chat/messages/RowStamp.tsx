import type { MouseEvent } from 'react'
import { formatHourMinute } from '@/chat/list/timeLabels'
import { DeliveryMark } from '@/chat/messages/DeliveryMark'
import type { DeliveryState } from '@/chat/messages/deliveryState'
import { encryptionLabel, showsOpenLock } from '@/chat/messages/messageEncryption'
import { Nick } from '@/chat/messages/Nick'
import type { MessageRowProps } from '@/chat/messages/rowContract'
import { useSettings } from '@/core/settings/settingsStore'
import { Icon } from '@/look/icons/Icon'

const NO_READERS: string[] = []

interface RowStampProps extends Pick<MessageRowProps, 'chat' | 'message' | 'readersOpen'> {
  state: DeliveryState | undefined
}

/** When a message was written, how far it got and who read it. */
export function RowStamp({ chat, message, state, readersOpen }: RowStampProps) {
  const { ts, omemoError, edited, retracted, readBy = NO_READERS } = message
  const encryption = useSettings(() => encryptionLabel(message)) // it depends on what the user decided about devices
  const toggleReaders = (event: MouseEvent) => {
    event.stopPropagation()
    chat.actions.toggleReaders(message)
  }
  return (
    <span className="msg-stamp" title={[encryption, new Date(ts).toLocaleString('ru-RU')].filter(Boolean).join(' · ')}>
      {edited && !retracted && <span title="Изменено">изм.</span>}
      {omemoError ? (
        <span className="msg-broken" title={encryption}>
          <Icon name="warning" size={12} />
        </span>
      ) : (
        showsOpenLock(message, chat.isRoom) && (
          <span title={encryption}>
            <Icon name="unlock" size={12} />
          </span>
        )
      )}
      {formatHourMinute(ts)}
      {state && <DeliveryMark state={state} error={message.sendError} onRetry={() => chat.actions.resend(message)} />}
      {chat.isRoom && readBy.length > 0 && (
        <button
          type="button"
          className="msg-readers-button"
          title="Кто прочитал – список"
          aria-expanded={readersOpen}
          onClick={toggleReaders}
        >
          <Icon name="eye" size={13} /> {readBy.length}
        </button>
      )}
    </span>
  )
}

/** Everybody in the room who read the message. */
export function Readers({ chat, message }: Pick<MessageRowProps, 'chat' | 'message'>) {
  const { readBy = NO_READERS } = message
  if (!chat.isRoom || !readBy.length) return null
  return (
    <div className="msg-readers" onClick={(event) => event.stopPropagation()}>
      <p>Прочитали ({readBy.length}):</p>
      <ul>
        {readBy.map((nick) => (
          <li key={nick}>
            <Nick room={chat.peer} nick={nick} />
          </li>
        ))}
      </ul>
    </div>
  )
}
