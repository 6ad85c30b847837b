import { Button } from '@/look/controls/Button'
import { Notice } from '@/look/controls/Notice'
import { Dialog } from '@/look/dialogs/Dialog'
import { Icon } from '@/look/icons/Icon'
import './screens.css'

export interface ApprovalMember {
  jid: string
  name: string
  /** Gets nothing encrypted yet. */
  pending: boolean
}

interface ApprovalMembersProps {
  label?: string
  members: readonly ApprovalMember[]
  /** Lets one person read. */
  onApprove?: (jid: string) => void
}

export function ApprovalMembers({ label, members, onApprove }: ApprovalMembersProps) {
  return (
    <ul className="approval-members" aria-label={label}>
      {members.map(({ jid, name, pending }) => (
        <li key={jid}>
          <span>{name || jid}</span>
          {name && name !== jid && <small>{jid}</small>}
          <em className={pending ? undefined : 'approval-allowed'}>{pending ? 'Ждёт разрешения' : 'Разрешено'}</em>
          {pending && onApprove && (
            <Button small onClick={() => onApprove(jid)}>
              Разрешить
            </Button>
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
  /** The dialog stands at the door of a cabin. */
  cabin?: { onJournal: () => void; leaving: boolean }
  onApprove: () => void
  /** Without it, people are allowed together or not at all. */
  onApproveOne?: (jid: string) => void
  onDismiss: () => void
}

/** Asks whether the members of a room may read what this device encrypts. */
export function GroupOmemoApprovalDialog(props: GroupOmemoApprovalDialogProps) {
  const { groupName, members, error, cabin, onApprove, onApproveOne, onDismiss } = props
  const leaving = cabin?.leaving ?? false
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
          <Button autoFocus disabled={leaving} onClick={onDismiss}>
            {cabin ? 'Не входить' : 'Позже'}
          </Button>
          <Button kind="filled" disabled={leaving || !members.some(({ pending }) => pending)} onClick={onApprove}>
            Разрешить всем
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
      </p>
      <ApprovalMembers
        label={cabin ? 'Участники каюты' : 'Участники группы'}
        members={members}
        onApprove={onApproveOne}
      />
      {error && <Notice tone="error">{error}</Notice>}
    </Dialog>
  )
}
