import { formatAgo } from '@/link/book/formatAgo'
import { formatDeviceNumber } from '@/link/device/deviceNumber'
import { isLinkPin } from '@/link/device/pinHash'
import { PIN_FIELD } from '@/link/hub/ConnectForm'
import type { LinkedComputer } from '@/link/hub/hubLists'
import { Button } from '@/look/controls/Button'
import { Card } from '@/look/controls/Card'
import { Field } from '@/look/controls/Field'
import { IconButton } from '@/look/controls/IconButton'
import { Icon } from '@/look/icons/Icon'

interface LinkedComputersProps {
  computers: readonly LinkedComputer[]
  busy: boolean
  /** Says when each was used last. */
  withTime?: boolean
  onConnect: (jid: string, number: string) => void
  onPassword: (jid: string) => void
  onPair: (jid: string) => void
}

export const LinkedComputers = ({ computers, busy, withTime, onConnect, onPassword, onPair }: LinkedComputersProps) => (
  <div className="link-computers">
    {computers.map(({ jid, id, name, allowed, pinAccess, lastAt }) => (
      <Card key={jid} className="link-computer">
        <div className="link-computer-head">
          <Icon name="monitor" size={24} />
          <div>
            <strong className="ui-cut" title={name}>
              {name}
            </strong>
            <span className="ui-hint">
              {formatDeviceNumber(id)}
              {withTime && lastAt > 0 && ` · ${formatAgo(lastAt)}`}
            </span>
          </div>
          <span className={`link-mark${allowed ? ' link-mark-on' : ''}`}>{allowed ? 'Связано' : 'Закрыто'}</span>
        </div>
        <div className="link-computer-actions">
          <Button small disabled={busy} onClick={() => onConnect(jid, id)}>
            Подключиться
          </Button>
          {pinAccess && (
            <Button small disabled={busy} onClick={() => onPassword(jid)}>
              По паролю
            </Button>
          )}
          <IconButton
            icon="settings-gear"
            title="Связь устройств"
            label={`Связь устройств – ${name}`}
            onClick={() => onPair(jid)}
          />
        </div>
      </Card>
    ))}
  </div>
)

interface ComputerPasswordFormProps {
  name: string
  pin: string
  busy: boolean
  onPin: (pin: string) => void
  onSubmit: () => void
}

/** Asks for the password of a contact's computer. */
export const ComputerPasswordForm = ({ name, pin, busy, onPin, onSubmit }: ComputerPasswordFormProps) => (
  <form
    className="link-pin-form"
    onSubmit={(event) => {
      event.preventDefault()
      if (isLinkPin(pin) && !busy) onSubmit()
    }}
  >
    <Field
      label={`Пароль компьютера · ${name}`}
      autoFocus
      {...PIN_FIELD}
      value={pin}
      onChange={(event) => onPin(event.target.value)}
    />
    <Button type="submit" kind="filled" disabled={busy || !isLinkPin(pin)}>
      Подключить
    </Button>
  </form>
)
