import { useState } from 'react'
import { addParticipant, continueInCabin, participantCandidates, useCabinMove } from '@/callui/more/callToCabin'
import { walkRows } from '@/chat/list/walkRows'
import { chatName, useNames } from '@/core/chatprefs/chatName'
import { typesOnScreen } from '@/core/platform/detect'
import { useRosterPeople } from '@/core/session/contactOf'
import { filterContactsByQuery } from '@/core/session/filterContacts'
import { ProfileAvatar } from '@/look/avatars/ProfileAvatar'
import { Button } from '@/look/controls/Button'
import { IconButton } from '@/look/controls/IconButton'
import { Notice } from '@/look/controls/Notice'
import { Row } from '@/look/controls/Row'
import { SearchField } from '@/look/controls/SearchField'
import { Icon } from '@/look/icons/Icon'
import './invite.css'

const READY =
  'Каюта готова. Собеседник и новый участник получили защищённые приглашения. Переход завершит личный звонок – продолжим в каюте.'

/** So many are found at a glance. */
const FEW = 6

/** What one types here seeks somebody, or goes nowhere: the chat below would have it as long as its field is focused. */
function takeLetters(panel: HTMLElement) {
  const before = document.activeElement
  const card = panel.closest('[role="dialog"]')
  const field = typesOnScreen() ? null : panel.querySelector('input')
  ;(field ?? panel).focus({ preventScroll: true })
  const writeOn = () => {
    const isFree = document.activeElement === document.body || card?.contains(document.activeElement)
    if (isFree && before instanceof HTMLElement) before.focus({ preventScroll: true })
  }
  return () => queueMicrotask(writeOn) // React puts the focus back at the end of its change
}

interface CallInvitePanelProps {
  callId: string
  peer: string
  onClose: () => void
}

/** Brings more people into the talk, which goes on in a cabin then. */
export function CallInvitePanel({ callId, peer, onClose }: CallInvitePanelProps) {
  const { cabin, running, error } = useCabinMove(callId)
  return (
    <section
      ref={takeLetters}
      className="call-invite"
      aria-label="Добавить участника"
      tabIndex={-1}
      onKeyDown={(event) => walkRows(event, 'li button')}
    >
      <header>
        <h3>Добавить участника</h3>
        <IconButton icon="close" label="Закрыть приглашения" onClick={onClose} />
      </header>
      <p>{cabin ? READY : 'Создадим частную каюту и пригласим собеседника вместе с новым участником.'}</p>
      {running && !cabin && <p role="status">Готовим защищённый разговор…</p>}
      {error && <Notice tone="error">{error}</Notice>}
      {cabin ? (
        <Button kind="filled" busy={running} onClick={() => void continueInCabin(callId)}>
          Продолжить в каюте
        </Button>
      ) : (
        <Candidates peer={peer} disabled={running} onChoose={(jid) => void addParticipant(callId, peer, jid)} />
      )}
    </section>
  )
}

interface CandidatesProps {
  peer: string
  disabled: boolean
  onChoose: (jid: string) => void
}

function Candidates({ peer, disabled, onChoose }: CandidatesProps) {
  const [query, setQuery] = useState('')
  const candidates = participantCandidates(useRosterPeople(), peer)
  const names = useNames(() => candidates.map(({ jid }) => chatName(jid)).join('\n')).split('\n')
  if (candidates.length === 0) return <p>Все доступные контакты уже в разговоре.</p>
  const people = candidates.map(({ jid }, at) => ({ jid, name: names[at]! }))
  const found = filterContactsByQuery(people, query)
  return (
    <>
      {people.length > FEW && (
        <SearchField
          label="Поиск"
          value={query}
          autoComplete="off"
          onChange={setQuery}
          onKeyDown={({ key }) => {
            if (key === 'Enter' && found.length === 1) onChoose(found[0]!.jid)
          }}
        />
      )}
      {found.length === 0 && <p role="status">Контакты не найдены</p>}
      <ul>
        {found.map(({ jid, name }) => (
          <li key={jid}>
            <Row
              leading={<ProfileAvatar name={name} jid={jid} size={32} />}
              title={<bdi>{name}</bdi>}
              aside={<Icon name="plus" size={20} />}
              disabled={disabled}
              onClick={() => onChoose(jid)}
            />
          </li>
        ))}
      </ul>
    </>
  )
}
