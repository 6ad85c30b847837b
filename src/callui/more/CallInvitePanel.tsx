import { chatName, useNames } from '@/core/chatprefs/chatName'
import { addParticipant, continueInCabin, participantCandidates, useCabinMove } from '@/callui/more/callToCabin'
import { useRosterPeople } from '@/core/session/contactOf'
import { ProfileAvatar } from '@/look/avatars/ProfileAvatar'
import { Button } from '@/look/controls/Button'
import { IconButton } from '@/look/controls/IconButton'
import { Notice } from '@/look/controls/Notice'
import { Row } from '@/look/controls/Row'
import { Icon } from '@/look/icons/Icon'
import './invite.css'

const READY =
  'Каюта готова. Собеседник и новый участник получили защищённые приглашения. Переход завершит личный звонок – продолжим в каюте.'

interface CallInvitePanelProps {
  callId: string
  peer: string
  onClose: () => void
}

/** Brings more people into the talk, which goes on in a cabin then. */
export function CallInvitePanel({ callId, peer, onClose }: CallInvitePanelProps) {
  const { cabin, running, error } = useCabinMove(callId)
  return (
    <section className="call-invite" aria-label="Добавить участника">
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
  const candidates = participantCandidates(useRosterPeople(), peer)
  const names = useNames(() => candidates.map(({ jid }) => chatName(jid)).join('\n')).split('\n')
  if (candidates.length === 0) return <p>Все доступные контакты уже в разговоре.</p>
  return (
    <ul>
      {candidates.map(({ jid }, at) => (
        <li key={jid}>
          <Row
            leading={<ProfileAvatar name={names[at]!} jid={jid} size={32} />}
            title={<bdi>{names[at]}</bdi>}
            aside={<Icon name="plus" size={20} />}
            disabled={disabled}
            onClick={() => onChoose(jid)}
          />
        </li>
      ))}
    </ul>
  )
}
