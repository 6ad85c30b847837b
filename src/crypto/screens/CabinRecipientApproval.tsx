import { useState } from 'react'
import { bareJid, sameBareJid } from '@/core/jid'
import { useSession } from '@/core/session/sessionStore'
import { noteRecipientReview } from '@/crypto/ports'
import { GroupOmemoApprovalDialog } from '@/crypto/screens/GroupOmemoApprovalDialog'
import { useRecipientsApproval } from '@/crypto/screens/recipientsReview'

interface CabinRecipientApprovalProps {
  room: string
  name: string
  /** The cabin's journal lies over it. */
  journalOpen: boolean
  onJournal: () => void
  /** Leaves without having entered. */
  onDecline: () => Promise<void>
}

/** Stands at the door of a cabin while the user hasn't approved everybody inside. */
export function CabinRecipientApproval({ room, name, journalOpen, onJournal, onDecline }: CabinRecipientApprovalProps) {
  const account = useSession((session) => bareJid(session.jid))
  const changed = 'Состав каюты изменился. Проверьте новый список.'
  const { pending, review, error, show, approve, fail } = useRecipientsApproval(account, room, changed)
  const [leaving, setLeaving] = useState(false)
  if (pending && !review) show()
  if (!pending || !review || journalOpen) return null

  const isCurrent = () => !leaving && sameBareJid(useSession.getState().jid, account)

  function allow(): void {
    const failure = isCurrent() ? approve() : undefined
    if (failure === 'changed') noteRecipientReview(room, 'RECIPIENT_REVIEW_ROSTER_CHANGED')
    if (failure === 'not saved') noteRecipientReview(room, 'RECIPIENT_REVIEW_SAVE_FAILED')
  }

  async function decline(): Promise<void> {
    if (!isCurrent()) return
    setLeaving(true)
    try {
      await onDecline()
    } catch {
      noteRecipientReview(room, 'RECIPIENT_REVIEW_EXIT_FAILED')
      fail('Не удалось выйти из каюты. Попробуйте ещё раз.')
    } finally {
      setLeaving(false)
    }
  }

  return (
    <GroupOmemoApprovalDialog
      groupName={name}
      members={review.members}
      error={error}
      cabin={{ onJournal, leaving }}
      onApprove={allow}
      onDismiss={() => void decline()}
    />
  )
}
