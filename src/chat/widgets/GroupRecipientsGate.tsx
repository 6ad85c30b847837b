import { useEffect, useState } from 'react'
import { refreshMembers } from '@/chat/open/GroupMembersPanel'
import { isCabinRoom, sameBareJid } from '@/core/jid'
import { chatKindOf } from '@/core/session/contact'
import { contactByJid } from '@/core/session/contactList'
import { useSession } from '@/core/session/sessionStore'
import { GroupOmemoApprovalDialog } from '@/crypto/screens/GroupOmemoApprovalDialog'
import { useLeftOut, useRecipientsApproval } from '@/crypto/screens/recipientsReview'
import { Button } from '@/look/controls/Button'
import { Icon } from '@/look/icons/Icon'
import { isMucSendReady } from '@/xmpp/rooms/roomState'
import './widgets.css'

interface GroupRecipientsGateProps {
  account: string
  room: string
  groupName: string
}

const isStillOpen = (account: string, room: string): boolean => {
  const { jid, activeJid, contacts } = useSession.getState()
  const contact = contactByJid(contacts, room)
  const isGroup = contact !== undefined && chatKindOf(contact) === 'group'
  return isGroup && sameBareJid(jid, account) && sameBareJid(activeJid, room)
}

/** Asks for the members of a group who may read along: nothing is encrypted for anybody else. */
export function GroupRecipientsGate({ account, room, groupName }: GroupRecipientsGateProps) {
  const online = useSession((session) => session.conn === 'online')
  const { pending, review, error, show, hide, approve, approveOne } = useRecipientsApproval(
    account,
    room,
    'Состав группы изменился. Проверьте новый список.',
  )
  const leftOut = useLeftOut(account, room)
  /**
   * The people whom the user was last asked about. The dialog opens by itself only for others, and only while nobody
   * reads him: whoever comes and goes would keep him from writing.
   */
  const [asked, setAsked] = useState('')
  if (pending !== asked) {
    setAsked(pending)
    if (pending && !review && !leftOut) show()
  }

  useEffect(() => {
    if (online && isMucSendReady(room)) refreshMembers(room)
  }, [online, room])

  const ifStillOpen = (act: () => void) => (isStillOpen(account, room) ? act : hide)()

  if (!pending && !leftOut) return null
  return (
    <div className="composer-gate">
      <Icon name="lock" size={18} />
      <span>{leftOut ? `Вас пока не читают: ${leftOut}` : 'Подтвердите участников для обмена сообщениями'}</span>
      {pending && <Button onClick={() => show()}>Проверить участников</Button>}
      {review && (
        <GroupOmemoApprovalDialog
          groupName={groupName}
          members={review.members}
          error={error}
          onApprove={() => ifStillOpen(approve)}
          onApproveOne={isCabinRoom(room) ? undefined : (jid) => ifStillOpen(() => approveOne(jid))}
          onDismiss={hide}
        />
      )}
    </div>
  )
}
