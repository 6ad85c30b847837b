import { type ReactNode, type Ref, useState } from 'react'
import { localPart } from '@/core/jid'
import { formatDeviceNumber } from '@/link/device/deviceNumber'
import type { LinkPersonRow } from '@/link/hub/hubLists'
import { ComputerPasswordForm } from '@/link/hub/LinkedComputers'
import { ProfileAvatar } from '@/look/avatars/ProfileAvatar'
import { Button } from '@/look/controls/Button'
import { EmptyState } from '@/look/controls/EmptyState'
import { IconButton } from '@/look/controls/IconButton'
import { Row } from '@/look/controls/Row'
import { SearchField } from '@/look/controls/SearchField'
import { Switch } from '@/look/controls/Switch'

interface PersonActions {
  /** Asks for a session, at one of several computers. */
  onNick: (jid: string, number?: string) => void
  onPair?: (jid: string) => void
  onPinNick: (jid: string) => void
  onForget?: (jid: string) => void
  onAllow: (jid: string, allowed: boolean) => void
}

interface LinkPeopleViewProps extends PersonActions {
  rows: readonly LinkPersonRow[]
  /** The password being typed. */
  pin: string
  /** This computer is controlled: who may ask doesn't change meanwhile. */
  locked: boolean
  /** A session runs or begins: no other can. */
  busy: boolean
  /** Takes the place of the list. */
  pairing: ReactNode
  query: string
  /** Without a frame, on a phone. */
  flatList?: boolean
  search?: Ref<HTMLInputElement>
  onQuery: (query: string) => void
  onPin: (pin: string) => void
}

/** The people whom one can help, or who can help. */
export function LinkPeopleView(props: LinkPeopleViewProps) {
  const { rows, pin, busy, pairing, query, flatList = false, search, onQuery, onPin, onPinNick } = props
  if (pairing) return <div className={flatList ? undefined : 'link-frame'}>{pairing}</div>
  const asked = rows.find(({ asking }) => asking)
  return (
    <div className={`link-people${flatList ? '' : ' link-frame'}`}>
      <header className="link-people-head">
        <h3>
          Кому нужна помощь{' '}
          <span className="link-count" aria-label="Контактов в списке">
            {rows.length}
          </span>
        </h3>
        <SearchField ref={search} label="Поиск контактов" placeholder="Имя или ник" value={query} onChange={onQuery} />
      </header>
      {asked && (
        <ComputerPasswordForm
          key={asked.jid}
          name={asked.name}
          pin={pin}
          busy={busy}
          onPin={onPin}
          onSubmit={() => onPinNick(asked.jid)}
        />
      )}
      {rows.length ? (
        <ul className="link-people-list" aria-label="Свои">
          {rows.map((row) => (
            <Person key={row.jid} row={row} {...props} />
          ))}
        </ul>
      ) : (
        <EmptyState icon="members" title={query.trim() ? 'Контакты не найдены' : 'В списке пока никого.'} />
      )}
    </div>
  )
}

function mainLabel({ paired, computers, name }: LinkPersonRow): string {
  if (!paired) return `Связать устройства – ${name}`
  return computers ? `Найти доступный компьютер – ${name}` : `Запросить доступ – ${name}`
}

function Person({
  row,
  locked,
  busy,
  onNick,
  onPair,
  onPinNick,
  onForget,
  onAllow,
}: PersonActions & { row: LinkPersonRow; locked: boolean; busy: boolean }) {
  const { jid, name, allowed, picked, saved, paired, hint, deviceInfo, computers, pinAccess } = row
  const [open, setOpen] = useState(false)
  return (
    <li className={allowed ? undefined : 'link-denied'}>
      <Row
        leading={<ProfileAvatar jid={jid} name={name} size={36} />}
        title={<b title={name}>{name}</b>}
        detail={[name !== localPart(jid) && localPart(jid), deviceInfo ?? hint].filter(Boolean).join(' · ')}
        label={mainLabel(row)}
        selected={picked}
        disabled={busy && paired}
        aside={
          <span className={`link-mark${paired ? ' link-mark-on' : ''}`}>{paired ? 'Подключиться' : 'Связать'}</span>
        }
        onClick={() => onNick(jid)}
      >
        <IconButton
          icon="more"
          label={`Устройства и доступ – ${name}`}
          aria-expanded={open}
          onClick={() => setOpen(!open)}
        />
      </Row>
      {open && (
        <div className="link-person-more">
          <Switch
            label={
              <>
                Принимать запросы<span className="ui-unseen"> – {name}</span>
              </>
            }
            checked={allowed}
            disabled={locked}
            onChange={(on) => onAllow(jid, on)}
          />
          <div className="ui-buttons">
            {onPair && (
              <Button small icon="link" onClick={() => onPair(jid)}>
                {paired ? 'Связь устройств' : 'Связать устройства'}
              </Button>
            )}
            {computers?.map((number) => (
              <Button
                key={number}
                small
                icon="monitor"
                disabled={busy}
                aria-label={`Запросить доступ к компьютеру ${formatDeviceNumber(number)}`}
                onClick={() => onNick(jid, number)}
              >
                {formatDeviceNumber(number)}
              </Button>
            ))}
            {pinAccess && (
              <Button small icon="lock" disabled={busy} onClick={() => onPinNick(jid)}>
                По паролю
              </Button>
            )}
            {pinAccess && saved && onForget && (
              <Button small disabled={busy} onClick={() => onForget(jid)}>
                Обновить сохранённый пароль
              </Button>
            )}
          </div>
        </div>
      )}
    </li>
  )
}
