import type { MouseEvent, ReactNode } from 'react'
import { isAskedFor } from '@/chat/messages/closedRows'
import type { DeliveryState } from '@/chat/messages/deliveryState'
import type { MessageRowProps } from '@/chat/messages/rowContract'
import { openEncryptionSettings } from '@/crypto/screens/openEncryptionSettings'
import { openContactCard, parseContactCard } from '@/chat/text/contactCard'
import { CLOSED_HINTS, isBeyondOurKeys } from '@/core/protocol/omemoElements'
import type { ChatMessage } from '@/core/session/chatMessage'
import { useSettings } from '@/core/settings/settingsStore'
import { resolveDeviceTrust } from '@/crypto/trust/deviceTrust'
import { Button } from '@/look/controls/Button'
import type { IconName } from '@/look/icons/Icon'
import { recovery } from '@/xmpp/ports'

type NoticeProps = Pick<MessageRowProps, 'chat' | 'message' | 'repair' | 'closed'> & {
  state: DeliveryState | undefined
  /** The message waits until its recipient's devices are confirmed. */
  waitsForTrust: boolean
  /** Encryption holds the message back, and it may go out without. */
  maySendPlain: boolean
}

interface BlockProps {
  note?: ReactNode
  icon: IconName
  onPress: () => void
  busy?: boolean
  children: ReactNode
}

/** An explanation under a bubble, with the way out of it. */
export function NoticeBlock({ note, icon, onPress, busy, children }: BlockProps) {
  const press = (event: MouseEvent) => {
    event.stopPropagation()
    onPress()
  }
  return (
    <>
      {note && <p>{note}</p>}
      <Button small icon={icon} busy={busy} onClick={press}>
        {children}
      </Button>
    </>
  )
}

/** How the repair of a received message goes; a button to ask once more when it got stuck. */
function RecoveryHint({ chat, message, repair, closed }: Pick<NoticeProps, 'chat' | 'message' | 'repair' | 'closed'>) {
  if (message.body === CLOSED_HINTS.otherTab) return null
  const state = recovery.stateOf(message)
  const phase = repair?.phase ?? 'idle'
  const onItsWay = phase === 'ok' && state !== 'failed' && state !== 'expired'
  if (state === 'waiting' || phase === 'busy' || phase === 'waiting' || onItsWay)
    return closed?.includes('repair') ? (
      <p role="note">
        {state === 'waiting'
          ? 'Запрос сохранён. Ждём ответ устройства отправителя.'
          : phase === 'ok'
            ? 'Сообщение ещё не восстановлено. Повторим запрос автоматически.'
            : phase === 'waiting'
              ? 'Ожидаем подключения или повторной попытки. Ничего нажимать не нужно.'
              : 'Налаживаем шифрование…'}
      </p>
    ) : null
  const request = repair?.requests.get(message.id)
  const busy = request === 'busy'
  return (
    <>
      <NoticeBlock icon="wrench" busy={busy} onPress={() => chat.actions.requestCopy(message)}>
        {busy ? 'Чиним…' : 'Наладить шифрование'}
      </NoticeBlock>
      {request && !busy && <p>{request}</p>}
    </>
  )
}

function ContactCardButton({ message }: { message: ChatMessage }) {
  const card = parseContactCard(message.body)
  if (!card) return null
  return (
    <NoticeBlock icon="contact" onPress={() => openContactCard(card.jid, card.name)}>
      {card.name ?? card.jid} · открыть чат
    </NoticeBlock>
  )
}

/** What stands under a bubble to explain or mend the message. */
export function RowNotices({ chat, message, repair, closed, state, waitsForTrust, maySendPlain }: NoticeProps) {
  const { peer, isRoom, selecting, actions, onTrustRequired, onOmemoHelp } = chat
  const { mine, omemoError, omemoTrustHelp, senderDevice } = message
  // Only lines about calls and files name the device: texts that waited for a word are read again after it.
  const asksForWord = useSettings(
    () => omemoTrustHelp && (!senderDevice || resolveDeviceTrust(peer, senderDevice, { recordUnknown: false }).reason),
  )
  if (message.retracted) return null
  const held = state === 'reader' ? 'Сообщение ждёт собеседника' : 'Шифрование пока недоступно'
  // Whose devices wait for a word: in a group perhaps somebody with whom there is no chat.
  const author = isRoom ? message.expectedSender : peer
  if (selecting) return <ContactCardButton message={message} />
  return (
    <>
      {(waitsForTrust || maySendPlain) && onTrustRequired && (
        <NoticeBlock
          note={waitsForTrust ? 'Сообщение ждёт проверки устройств' : held}
          icon="lock"
          onPress={() => onTrustRequired(peer, message)}
        >
          Варианты отправки
        </NoticeBlock>
      )}
      {!mine && author && asksForWord && onOmemoHelp && (
        <NoticeBlock icon="lock" onPress={() => onOmemoHelp(author)}>
          {message.callEvent ? 'Сверить отпечаток' : 'Настроить защищённую переписку'}
        </NoticeBlock>
      )}
      {maySendPlain && !onTrustRequired && (
        <NoticeBlock icon="unlock" onPress={() => actions.sendWithoutEncryption(message)}>
          Отправить без шифрования
        </NoticeBlock>
      )}
      {isAskedFor(message) && !isRoom && <RecoveryHint {...{ chat, message, repair, closed }} />}
      {closed?.includes('history') && (
        <NoticeBlock icon="archive" onPress={actions.receiveHistory}>
          Получить историю
        </NoticeBlock>
      )}
      {omemoError && (
        <NoticeBlock icon="log" onPress={() => actions.showTrace(message)}>
          Посмотреть процесс
        </NoticeBlock>
      )}
      {omemoError && !isBeyondOurKeys(message) && mine && !isRoom && (
        <NoticeBlock icon="settings" onPress={openEncryptionSettings}>
          Свои устройства
        </NoticeBlock>
      )}
      <ContactCardButton message={message} />
    </>
  )
}
