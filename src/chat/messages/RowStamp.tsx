import { Fragment, type MouseEvent } from 'react'
import { formatHourMinute } from '@/chat/list/timeLabels'
import { DeliveryMark } from '@/chat/messages/DeliveryMark'
import type { DeliveryState } from '@/chat/messages/deliveryState'
import { encryptionLabel, showsOpenLock } from '@/chat/messages/messageEncryption'
import { Nick } from '@/chat/messages/Nick'
import { readersInDoubt } from '@/chat/messages/readersInDoubt'
import type { MessageRowProps } from '@/chat/messages/rowContract'
import { conversationKey } from '@/core/jid'
import { useSession } from '@/core/session/sessionStore'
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
      {chat.isRoom && readBy.length > 0 && <ReadersButton chat={chat} message={message} open={readersOpen} />}
    </span>
  )
}

/** Who read the message, and who of them perhaps only before it was edited. */
function useReaders({ chat, message }: Pick<MessageRowProps, 'chat' | 'message'>) {
  const { readBy = NO_READERS, editedAt } = message
  // Most messages are never edited: their rows needn't be drawn anew with each one that comes.
  const newer = useSession(({ messages }) => editedAt && messages[conversationKey(chat.account, chat.peer)])
  const doubtful = readersInDoubt(message, newer || undefined)
  return { count: readBy.length, sure: readBy.filter((nick) => !doubtful.includes(nick)), doubtful }
}

function ReadersButton({ chat, message, open }: Pick<MessageRowProps, 'chat' | 'message'> & { open: boolean }) {
  const { count, doubtful } = useReaders({ chat, message })
  const toggle = (event: MouseEvent) => {
    event.stopPropagation()
    chat.actions.toggleReaders(message)
  }
  return (
    <button
      type="button"
      className="msg-readers-button"
      tabIndex={-1} // like the quote: see walkMessages
      title="Кто прочитал – список"
      aria-expanded={open}
      onClick={toggle}
    >
      <Icon name="eye" size={13} /> {count}
      {doubtful.length > 0 && '?'}
    </button>
  )
}

/** Everybody in the room who read the message. */
export function Readers({ chat, message }: Pick<MessageRowProps, 'chat' | 'message'>) {
  const { count, sure, doubtful } = useReaders({ chat, message })
  if (!chat.isRoom || !count) return null
  const groups = [
    { title: 'Прочитали', nicks: sure },
    { title: 'Прочитали, может быть, до правки', nicks: doubtful },
  ]
  return (
    <div className="msg-readers" onClick={(event) => event.stopPropagation()}>
      {groups.map(
        ({ title, nicks }) =>
          nicks.length > 0 && (
            <Fragment key={title}>
              <p>
                {title} ({nicks.length}):
              </p>
              <ul>
                {nicks.map((nick) => (
                  <li key={nick}>
                    <Nick room={chat.peer} nick={nick} />
                  </li>
                ))}
              </ul>
            </Fragment>
          ),
      )}
    </div>
  )
}
