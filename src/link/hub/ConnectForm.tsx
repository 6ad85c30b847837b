/*
 * Draws the parts for reaching another computer: a strip with the session's state, a form for
 * number and password, and chips for recent computers. The form keeps no state of its own: what is
 * typed goes to the connecting object and comes back from it as values. The strip reads the
 * session itself, while the chips hand the chosen computer to their caller.
 */
import { useEffect, useEffectEvent } from 'react'
import { formatAgo } from '@/link/book/formatAgo'
import { normalizeDeviceNumber, withoutWords } from '@/link/device/deviceNumber'
import type { LinkedComputer } from '@/link/hub/hubLists'
import type { Connecting } from '@/link/hub/useConnecting'
import { endLinkSession } from '@/link/session/endSession'
import { useLinkSession } from '@/link/session/sessionState'
import { stopVisitor } from '@/link/session/stopVisitor'
import { Button } from '@/look/controls/Button'
import { Chip } from '@/look/controls/Chip'
import { Disclosure } from '@/look/controls/Disclosure'
import { Field } from '@/look/controls/Field'
import { Notice } from '@/look/controls/Notice'
import { Icon } from '@/look/icons/Icon'

/** What the session does now, or how the last one ended. */
export function StatusStrip() {
  const { phase, note, caller } = useLinkSession()
  const idle = phase === 'idle'
  // A session in progress gets no strip, nor does an idle one without a note. An idle one with a
  // note shows how the last one ended, without the stop button.
  if (phase === 'in' || (idle && !note)) return null
  return (
    <div className="link-status">
      <span className={`link-dot${idle ? '' : ' link-dot-on'}`} aria-hidden />
      <span role="status">{note}</span>
      {!idle && (
        <Button small onClick={caller ? endLinkSession : stopVisitor}>
          Остановить
        </Button>
      )}
    </div>
  )
}

export const PIN_FIELD = {
  type: 'password',
  inputMode: 'numeric',
  placeholder: '6–12 цифр',
  autoComplete: 'off',
} as const

/**
 * A null password means that the field is closed, an empty one that it is open with nothing typed.
 */
function ByPassword({ connecting }: { connecting: Connecting }) {
  // The effect event sees the latest connecting object though the effect has no dependencies. So
  // the password is closed when this part goes away, not at every drawing.
  const close = useEffectEvent(() => connecting.closePassword())
  useEffect(() => () => close(), [])
  return (
    <Disclosure
      icon="lock"
      title="Войти по паролю"
      // A busy device tells late that it opened: what is typed by then stays.
      onToggle={(open) => connecting.setPassword(open ? (connecting.password ?? '') : null)}
    >
      <Field
        label="Пароль компьютера"
        {...PIN_FIELD}
        value={connecting.password ?? ''}
        onChange={(event) => connecting.setPassword(event.target.value)}
      />
    </Disclosure>
  )
}

export const ConnectForm = ({ connecting, busy }: { connecting: Connecting; busy: boolean }) => (
  <form
    className="link-stack"
    onSubmit={(event) => {
      // Otherwise the browser would send the form itself and load the page anew.
      event.preventDefault()
      connecting.submitNumber()
    }}
  >
    <Field
      label="Номер компьютера Windows"
      inputMode="numeric"
      autoComplete="off"
      placeholder="123 456 789"
      value={connecting.number}
      onChange={(event) => connecting.setNumber(withoutWords(event.target.value))}
    />
    <ByPassword connecting={connecting} />
    <Button type="submit" kind="filled" wide disabled={busy || !normalizeDeviceNumber(connecting.number)}>
      Подключиться
    </Button>
    {connecting.error && <Notice tone="error">{connecting.error}</Notice>}
  </form>
)

interface RecentLinksProps {
  computers: readonly LinkedComputer[]
  busy: boolean
  /**
   * Gets the address and the number of the chosen computer, in this order.
   */
  onConnect: (jid: string, number: string) => void
}

/**
 * The address serves as the key, so each may occur only once in the list. An empty list still
 * draws the heading, with 0.
 */
export const RecentLinks = ({ computers, busy, onConnect }: RecentLinksProps) => (
  <section className="link-section" aria-label="Недавние подключения">
    <h3>
      Недавние <span className="link-count">{computers.length}</span>
    </h3>
    <div className="ui-buttons">
      {computers.map(({ jid, id, name, lastAt }) => (
        <Chip key={jid} disabled={busy} onClick={() => onConnect(jid, id)}>
          <Icon name="monitor" size={16} />
          {name}
          <span className="ui-hint">{formatAgo(lastAt)}</span>
        </Chip>
      ))}
    </div>
  </section>
)
