import { Button } from '@/look/controls/Button'
import { Notice } from '@/look/controls/Notice'
import { Dialog } from '@/look/dialogs/Dialog'
import { Icon } from '@/look/icons/Icon'
import './screens.css'

export interface ApprovalMember {
  jid: string
  name: string
  /** Only "allowed" people get anything encrypted; "met" ones wait for a decision. */
  word: 'allowed' | 'refused' | 'met'
  /** Not in the room now. */
  away: boolean
}

interface ApprovalMembersProps {
  label?: string
  members: readonly ApprovalMember[]
  /** Lets one person read, or not. */
  onDecide?: (jid: string, allow: boolean) => void
}

const WORDS = { allowed: 'Разрешено', refused: 'Не разрешено', met: 'Ждёт разрешения' }

/** Buttons stay in their places, or the second press of an impatient hand would meet another one. */
export function ApprovalMembers({ label, members, onDecide }: ApprovalMembersProps) {
  return (
    <ul className="approval-members" aria-label={label}>
      {members.map(({ jid, name, word, away }) => (
        <li key={jid}>
          <span>{name || jid}</span>
          <em className={`approval-${word}`}>{WORDS[word]}</em>
          <small>{[name && name !== jid && jid, away && 'не в сети'].filter(Boolean).join(' · ')}</small>
          {onDecide && (
            <div>
              <Button small disabled={word === 'allowed'} onClick={() => onDecide(jid, true)}>
                Разрешить
              </Button>
              <Button small disabled={word === 'refused'} onClick={() => onDecide(jid, false)}>
                Не разрешать
              </Button>
            </div>
          )}
        </li>
      ))}
    </ul>
  )
}

interface GroupOmemoApprovalDialogProps {
  groupName: string
  members: readonly ApprovalMember[]
  error?: string
  /** Whoever reads here also sees where the user is. */
  showsPlace?: boolean
  /** What is to know about a refusal. */
  refusalNote?: string
  /** The dialog stands at the door of a cabin. */
  cabin?: { onJournal: () => void; leaving: boolean }
  onApprove: () => void
  /** Without it, people are allowed together or not at all. */
  onDecide?: ApprovalMembersProps['onDecide']
  onDismiss: () => void
}

/** Asks whether the members of a room may read what this device encrypts. */
export function GroupOmemoApprovalDialog(props: GroupOmemoApprovalDialogProps) {
  const { groupName, members, error, showsPlace, refusalNote, cabin, onApprove, onDecide, onDismiss } = props
  const leaving = cabin?.leaving ?? false
  const isAny = (wanted: ApprovalMember['word']) => members.some(({ word }) => word === wanted)
  return (
    <Dialog
      question
      title={cabin ? 'Разрешить связь в каюте?' : 'Разрешить обмен сообщениями в группе?'}
      onClose={onDismiss}
      actions={
        <>
          {cabin && (
            <Button kind="plain" disabled={leaving} onClick={cabin.onJournal}>
              Журнал
            </Button>
          )}
          <Button autoFocus={cabin !== undefined} disabled={leaving} onClick={onDismiss}>
            {cabin ? 'Не входить' : isAny('refused') && !isAny('met') ? 'Готово' : 'Позже'}
          </Button>
          <Button kind="filled" disabled={leaving || !isAny('met')} onClick={onApprove}>
            {isAny('refused') && isAny('met') ? 'Разрешить остальным' : 'Разрешить всем'}
          </Button>
        </>
      }
    >
      <p className="approval-group">
        <Icon name="lock" size={16} />
        {groupName}
      </p>
      <p>
        {cabin
          ? 'Подтвердите участников для защищённой связи OMEMO. Каждый даёт разрешение у себя.'
          : 'Подтвердите участников, которым доверяете. Каждый разрешает обмен OMEMO у себя.'}
        {showsPlace && ' Они увидят и ваше место на карте.'}
      </p>
      <ApprovalMembers label={cabin ? 'Участники каюты' : 'Участники группы'} members={members} onDecide={onDecide} />
      {refusalNote && <p className="ui-hint">{refusalNote}</p>}
      {error && <Notice tone="error">{error}</Notice>}
    </Dialog>
  )
}
