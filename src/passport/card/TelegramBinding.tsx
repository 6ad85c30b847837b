import { useState } from 'react'
import { userErrorText } from '@/core/errorText'
import { Button } from '@/look/controls/Button'
import { HelpPopover } from '@/look/controls/HelpPopover'
import { passportContext } from '@/passport/binding/passportContext'
import { getPassportToken, isTokenOpening } from '@/passport/binding/passportToken'
import { useRelayConfigured } from '@/passport/binding/relayAddress'
import {
  beginTelegramBind,
  cancelTelegramBind,
  getTelegramBindRequest,
  getTelegramHandle,
} from '@/passport/binding/telegramRecords'
import { usePassportBinding, usePassportSnapshot } from '@/passport/binding/usePassportBinding'
import { openHubLink } from '@/passport/hub/openHubLink'
import { passportTexts, whenFormat } from '@/passport/passportTexts'

/** A handle whose token the relay took back binds nobody any more. */
const boundHandle = (withRelay: boolean): string =>
  withRelay && !getPassportToken() && !isTokenOpening() && passportContext().owner ? '' : getTelegramHandle()

function BotServices() {
  const services = usePassportSnapshot()?.services
  if (!services?.size) return null
  return (
    <section className="passport-bots" aria-label="Из ботов Telegram">
      <small>ИЗ БОТОВ TELEGRAM</small>
      {[...services].map(([key, { title, stats }]) => (
        <dl key={key}>
          <dt>{title}</dt>
          {stats.slice(0, 4).map(({ label, value }, index) => (
            <dd key={index}>
              <span>{label}</span> <b>{value}</b>
            </dd>
          ))}
        </dl>
      ))}
    </section>
  )
}

/** Ties the user's Telegram account to this one, so that the space's bots can tell what they know. */
export function TelegramBinding() {
  const [, readAnew] = useState(0)
  const [problem, setProblem] = useState('')
  const { state, note } = usePassportBinding(() => readAnew((count) => count + 1))
  const withRelay = useRelayConfigured()
  const handle = boundHandle(withRelay)
  const request = getTelegramBindRequest()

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
      setProblem(userErrorText(error) || 'Код привязки не создан')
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
      {((!handle && withRelay) || request) && (
        <div className="passport-actions">
          {!handle && withRelay && (
            <Button kind="filled" icon="telegram" onClick={bind}>
              {request && state !== 'expired' ? 'Открыть запрос заново' : 'Привязать Telegram'}
            </Button>
          )}
          {request && <Button onClick={cancelTelegramBind}>Отменить запрос</Button>}
        </div>
      )}
      <BotServices />
    </>
  )
}
