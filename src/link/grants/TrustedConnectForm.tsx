import { useState } from 'react'
import { formatDeviceNumber } from '@/link/device/deviceNumber'
import type { TrustedContact } from '@/link/hub/hubLists'
import { Button } from '@/look/controls/Button'
import { Card } from '@/look/controls/Card'
import { Disclosure } from '@/look/controls/Disclosure'
import { Select } from '@/look/controls/Field'
import { Notice } from '@/look/controls/Notice'
import { Icon } from '@/look/icons/Icon'
import '@/link/link.css'
import './grants.css'

interface TrustedConnectFormProps {
  contacts: readonly TrustedContact[]
  busy: boolean
  /** Of the session, which tells how the entry goes. */
  sessionPeer: string
  sessionNote: string
  /** On a phone it is a page, else a line that opens. */
  flat?: boolean
  /** Null when it began, or what is wrong. Without a number the linked computer is meant. */
  onConnect: (jid: string, computer: string) => string | null
  onOpenContacts?: () => void
}

/** Enters a contact's computer by the access that he granted. */
export function TrustedAccessConnectForm(props: TrustedConnectFormProps) {
  if (!props.flat)
    return (
      <Disclosure icon="shield" title="Подключиться по доверенному доступу" hint="Вход к заранее разрешённому монитору">
        <EntryForm {...props} />
      </Disclosure>
    )
  return (
    <Card aria-label="Доверенный доступ">
      <header className="link-grant-head">
        <Icon name="shield" size={24} />
        <div>
          <span className="link-eyebrow">Доверенный доступ</span>
          <h3>Вход без подтверждения</h3>
        </div>
      </header>
      <EntryForm {...props} />
    </Card>
  )
}

function EntryForm({
  contacts,
  busy,
  sessionPeer,
  sessionNote,
  flat,
  onConnect,
  onOpenContacts,
}: TrustedConnectFormProps) {
  const [owner, setOwner] = useState('')
  const [computer, setComputer] = useState('')
  const [error, setError] = useState('')
  const [started, setStarted] = useState(false)
  const computers = contacts.find(({ jid }) => jid === owner)?.computers ?? []
  const several = computers.length > 1
  const ready = owner !== '' && !busy && (!several || computer !== '')

  const begin = () => {
    setError('')
    setStarted(false)
  }
  return (
    <div className="link-grants">
      <p className="ui-hint">
        Сначала свяжите устройства с владельцем. Затем он может выдать доступ к выбранному монитору.
      </p>
      {flat && !contacts.length && onOpenContacts ? (
        <>
          <p>Пока нет связанных контактов.</p>
          <Button onClick={onOpenContacts}>Открыть контакты</Button>
        </>
      ) : (
        <form
          className="link-grants"
          onSubmit={(event) => {
            event.preventDefault()
            if (!ready) return
            const problem = onConnect(owner, several ? computer : '')
            setError(problem ?? '')
            setStarted(!problem)
          }}
        >
          <div className="link-grant-choices">
            <Select
              label="Владелец компьютера"
              value={owner}
              onChange={(event) => {
                setOwner(event.target.value)
                setComputer('')
                begin()
              }}
            >
              <option value="">Выберите контакт</option>
              {contacts.map(({ jid, name }) => (
                <option key={jid} value={jid}>
                  {name}
                </option>
              ))}
            </Select>
            {several && (
              <Select
                label="Компьютер"
                value={computer}
                onChange={(event) => {
                  setComputer(event.target.value)
                  begin()
                }}
              >
                <option value="">Выберите номер</option>
                {computers.map((number) => (
                  <option key={number} value={number}>
                    {formatDeviceNumber(number)}
                  </option>
                ))}
              </Select>
            )}
          </div>
          <div className="ui-buttons">
            <Button type="submit" kind="filled" disabled={!ready}>
              Подключиться
            </Button>
          </div>
          {error ? (
            <Notice tone="error">{error}</Notice>
          ) : (
            started && sessionNote && (!sessionPeer || sessionPeer === owner) && <Notice>{sessionNote}</Notice>
          )}
        </form>
      )}
    </div>
  )
}
