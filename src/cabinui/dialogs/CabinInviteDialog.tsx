import { useEffect, useMemo, useRef, useState } from 'react'
import { CabinContactsDialog } from '@/cabinui/dialogs/CabinContactsDialog'
import { cabinInviteCandidates, inviteContactToCabin, type InviteCandidate } from '@/cabins/invites/inviteContact'
import { userErrorText } from '@/core/errorText'
import { useRosterPeople } from '@/core/session/contactOf'
import { useSession } from '@/core/session/sessionStore'
import { ProfileAvatar } from '@/look/avatars/ProfileAvatar'
import { Row } from '@/look/controls/Row'
import { Spinner } from '@/look/controls/Spinner'
import { Icon } from '@/look/icons/Icon'
import { fetchMucRoster } from '@/xmpp/rooms/roomMembers'
import { myMucAffiliation } from '@/xmpp/rooms/roomState'

interface Invitation {
  status: 'pending' | 'sent' | 'error'
  error?: string
}

const ACTIONS = { pending: 'Отправляем…', sent: 'Отправлено', error: 'Повторить' }

interface InviteRowProps {
  person: InviteCandidate
  invitation?: Invitation
  onInvite: () => void
}

function InviteRow({ person: { jid, name, inRoom }, invitation, onInvite }: InviteRowProps) {
  const status = invitation?.status
  const action = status ? ACTIONS[status] : 'Позвать'
  return (
    <>
      <Row
        leading={<ProfileAvatar jid={jid} name={name} size={36} />}
        title={<b title={name}>{name}</b>}
        detail={inRoom ? 'Доступ уже есть' : 'Откроем доступ в каюту'}
        label={`${action}: ${name}`}
        disabled={status === 'pending' || status === 'sent'}
        onClick={onInvite}
        aside={
          <span
            className="cabin-invite-action"
            data-status={status}
            role={status && status !== 'error' ? 'status' : undefined}
          >
            {action}
            {status === 'pending' ? <Spinner /> : <Icon name={status === 'sent' ? 'check' : 'send'} size={16} />}
          </span>
        }
      />
      {invitation?.error && (
        <p className="cabin-invite-error" role="alert">
          {invitation.error}
        </p>
      )}
    </>
  )
}

interface CabinInviteDialogProps {
  room: string
  /** Of the cabin. */
  name: string
  open: boolean
  onClose: () => void
}

/** Calls contacts into the cabin. Rendered while the cabin is shown: it remembers who was called already. */
export function CabinInviteDialog({ room, name, open, onClose }: CabinInviteDialogProps) {
  const people = useRosterPeople(open)
  const own = useSession((session) => session.jid ?? '')
  const isOnline = useSession((session) => session.conn === 'online')
  const [invitations, setInvitations] = useState<ReadonlyMap<string, Invitation>>(new Map())
  const latest = useRef(invitations) // two presses may come before the first is drawn
  const candidates = useMemo(
    () => cabinInviteCandidates(people, own, room, myMucAffiliation(room)),
    [people, own, room],
  )

  useEffect(() => {
    if (open) fetchMucRoster(room).catch(() => {}) // what is known of the members stays
  }, [open, room])

  const note = (jid: string, invitation: Invitation) => {
    latest.current = new Map(latest.current).set(jid, invitation)
    setInvitations(latest.current)
  }
  const invite = async (jid: string) => {
    const status = latest.current.get(jid)?.status
    if (status === 'pending' || status === 'sent') return
    note(jid, { status: 'pending' })
    try {
      await inviteContactToCabin(room, name, jid)
      note(jid, { status: 'sent' })
    } catch (error) {
      note(jid, { status: 'error', error: userErrorText(error, 'Не удалось позвать') })
    }
  }
  if (!open) return null
  return (
    <CabinContactsDialog
      title="Позвать в каюту"
      description={`Тре! Жду тебя в каюте «${name}»`}
      people={candidates}
      listLabel="Контакты для приглашения"
      emptyText={isOnline ? undefined : 'Нет связи – контакты появятся после подключения'}
      note="Приглашение придёт в защищённый личный чат."
      onClose={onClose}
      row={(person) => (
        <InviteRow person={person} invitation={invitations.get(person.jid)} onInvite={() => void invite(person.jid)} />
      )}
    />
  )
}
