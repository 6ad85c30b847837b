import { type ReactNode, useState, useSyncExternalStore } from 'react'
import { userErrorText } from '@/core/errorText'
import { Button } from '@/look/controls/Button'
import { HelpPopover } from '@/look/controls/HelpPopover'
import { useBoundHandle } from '@/passport/binding/boundHandle'
import { subscribePassportContext } from '@/passport/binding/passportContext'
import { useRelayConfigured } from '@/passport/binding/relayAddress'
import { beginTelegramBind, cancelTelegramBind, getTelegramBindRequest } from '@/passport/binding/telegramRecords'
import { usePassportBinding } from '@/passport/binding/usePassportBinding'
import { openHubLink } from '@/passport/hub/openHubLink'
import { passportTexts, whenFormat } from '@/passport/passportTexts'

/**
 * Ties the user's Telegram account to this one, so that the space's bots can tell what they know.
 * @param props.children further buttons beside its own
 */
export function TelegramBinding({ children }: { children: ReactNode }) {
  const [, readAnew] = useState(0)
  const [problem, setProblem] = useState('')
  const { state, note } = usePassportBinding(() => readAnew((count) => count + 1))
  const withRelay = useRelayConfigured()
  const handle = useBoundHandle()
  const request = useSyncExternalStore(subscribePassportContext, getTelegramBindRequest)

  const [chip, look] = handle
    ? [`подтверждён · ${handle}`, 'ok']
    : request
      ? [state === 'waiting' ? 'ждём ответ бота' : 'запрос открыт', 'wait']
      : ['не привязан', 'off']
  const bind = () => {
    try {
      const address = beginTelegramBind()
      setProblem('')
      openHubLink('passport', address)
    } catch (error) {
      setProblem(userErrorText(error, 'Код привязки не создан'))
    }
  }
  return (
    <>
      <div className="passport-line">
        <ul aria-label="Привязка Telegram">
          <li className="passport-chip" data-state={look}>
            Telegram: {chip}
          </li>
        </ul>
        <HelpPopover title="Как работает привязка Telegram" support>
          <p>{passportTexts(withRelay).passportHelp}</p>
          {note && <p>{note}</p>}
        </HelpPopover>
      </div>
      {request && <p>Запрос открыт{request.at !== null && ` ${whenFormat.format(request.at)}`}</p>}
      {problem && <p role="status">{problem}</p>}
      <div className="ui-buttons">
        {!handle && withRelay && (
          <Button kind="filled" icon="telegram" onClick={bind}>
            {request && state !== 'expired' ? 'Открыть запрос заново' : 'Привязать Telegram'}
          </Button>
        )}
        {request && <Button onClick={cancelTelegramBind}>Отменить запрос</Button>}
        {children}
      </div>
    </>
  )
}
