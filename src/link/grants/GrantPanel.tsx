import { useState } from 'react'
import { formatDeviceNumber } from '@/link/device/deviceNumber'
import type { TrustedMode } from '@/link/frames/packetBodies'
import { GRANT_DURATIONS, GRANT_EVENT_TITLES, GRANT_MODE_TITLES, grantTime } from '@/link/grants/grantTexts'
import { getActiveGrants, getGrantAudit, hasLinkPair, isPairedDevice } from '@/link/grants/trustedGrants'
import { useGrantForm } from '@/link/grants/useGrantForm'
import type { TrustedContact } from '@/link/hub/hubLists'
import { Button } from '@/look/controls/Button'
import { Disclosure } from '@/look/controls/Disclosure'
import { Select } from '@/look/controls/Field'
import { Notice } from '@/look/controls/Notice'
import { Row } from '@/look/controls/Row'
import { CheckBox } from '@/look/controls/Switch'
import '@/link/link.css'
import './grants.css'

interface GrantPanelProps {
  /** The account's bare JID and this computer's number. */
  owner: string
  deviceId: string
  contacts: readonly TrustedContact[]
}

const MAX_EVENTS = 6

/** Opens one monitor of this computer to a contact for a while, so that he needs nobody to let him in. */
export function TrustedAccessGrantPanel(props: GrantPanelProps) {
  const [open, setOpen] = useState(false)
  return (
    <Disclosure
      icon="lock"
      title="Доверенный доступ к этому компьютеру"
      hint="Выдача и отзыв разрешений на монитор"
      onToggle={setOpen}
    >
      {open && <OpenPanel {...props} />}
    </Disclosure>
  )
}

function OpenPanel({ owner, deviceId, contacts }: GrantPanelProps) {
  const form = useGrantForm(owner, deviceId)
  const { helper, monitor, monitors, mode, consent, online, result } = form
  const helpers = contacts.filter(({ jid, blocked }) => !blocked && hasLinkPair(owner, deviceId, jid))
  const grants = getActiveGrants(owner, deviceId)
  const events = getGrantAudit(owner, deviceId).slice(0, MAX_EVENTS)
  const nameOf = (jid: string) => contacts.find((contact) => contact.jid === jid)?.name ?? jid

  return (
    <div className="link-grants">
      <p>Помощник сможет подключаться к выбранному монитору без нового подтверждения, пока Tremzor запущен.</p>
      <p className="ui-hint">
        Компьютер {formatDeviceNumber(deviceId)}. Новые устройства помощника требуют нового разрешения.
      </p>
      {!online && <Notice>Для выдачи доступа нужно подключение к аккаунту.</Notice>}
      {!helpers.length && <Notice>Свяжите устройства в списке контактов и разрешите запросы от помощника.</Notice>}
      <form
        className="link-grants"
        onSubmit={(event) => {
          event.preventDefault()
          form.submit()
        }}
      >
        <div className="link-grant-choices">
          <Select label="Помощник" value={helper} onChange={(event) => form.chooseHelper(event.target.value)}>
            <option value="">Выберите связанный контакт</option>
            {helpers.map(({ jid, name }) => (
              <option key={jid} value={jid}>
                {name.includes(jid) ? name : `${name} (${jid})`}
              </option>
            ))}
          </Select>
          <Select
            label="Монитор"
            value={monitor?.id ?? ''}
            disabled={!monitors}
            onChange={(event) => form.chooseMonitor(event.target.value)}
          >
            <option value="">{monitors ? 'Выберите монитор' : 'Ищем мониторы…'}</option>
            {monitors?.map(({ id, name }) => (
              <option key={id} value={id}>
                {name}
              </option>
            ))}
          </Select>
          <Select
            label="Разрешения"
            value={mode}
            onChange={(event) => form.chooseMode(event.target.value as TrustedMode)}
          >
            <option value="view">{GRANT_MODE_TITLES.view}</option>
            <option value="control" disabled={!monitor?.canControl}>
              {GRANT_MODE_TITLES.control}
            </option>
          </Select>
          <Select label="Срок" value={form.hours} onChange={(event) => form.chooseHours(Number(event.target.value))}>
            {GRANT_DURATIONS.map(({ hours, title }) => (
              <option key={hours} value={hours}>
                {title}
              </option>
            ))}
          </Select>
        </div>
        {monitors?.length === 0 && (
          <Button small icon="refresh" onClick={form.searchMonitors}>
            Повторить поиск мониторов
          </Button>
        )}
        <CheckBox
          label="Разрешаю этому помощнику входить без подтверждения"
          checked={consent}
          disabled={!form.ready}
          onChange={form.setConsent}
        />
        <div className="ui-buttons">
          <Button type="submit" kind="filled" disabled={!form.ready || !consent}>
            {grants.some(({ peer }) => peer === helper) ? 'Обновить разрешение' : 'Выдать доступ'}
          </Button>
        </div>
        {result && <Notice tone={result.ok ? 'ok' : 'error'}>{result.text}</Notice>}
      </form>

      {grants.length > 0 && (
        <section aria-label="Выданные разрешения">
          <h4>Выданные разрешения</h4>
          {grants.map(({ id, peer, sourceName, mode: allowed, expiresAt, devices }) => (
            <div key={id}>
              <Row
                title={<b>{nameOf(peer)}</b>}
                detail={`${sourceName} · ${GRANT_MODE_TITLES[allowed]} · до ${grantTime(expiresAt)}`}
              >
                <Button
                  small
                  kind="danger"
                  aria-label={`Отозвать доступ – ${nameOf(peer)}`}
                  onClick={() => form.revoke(peer)}
                >
                  Отозвать
                </Button>
              </Row>
              {!devices.some((device) => isPairedDevice(owner, deviceId, peer, device)) && (
                <Notice tone="warn">Выдайте разрешение заново для связанного устройства.</Notice>
              )}
            </div>
          ))}
        </section>
      )}
      {events.length > 0 && (
        <Disclosure title="Последние события доступа">
          <ul className="link-grant-events">
            {events.map(({ id, at, event, peer, mode: allowed }) => (
              <li key={id}>
                {grantTime(at)} · {GRANT_EVENT_TITLES[event]} · {nameOf(peer)} · {GRANT_MODE_TITLES[allowed]}
              </li>
            ))}
          </ul>
        </Disclosure>
      )}
    </div>
  )
}
