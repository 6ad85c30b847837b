import { bareJid } from '@/core/jid'
import { showToast } from '@/core/notify/toast'
import { useSession } from '@/core/session/sessionStore'
import { ApprovalMembers } from '@/crypto/screens/GroupOmemoApprovalDialog'
import { HEARD_WHEN_ALLOWED, useCabinGuests, useRecipientsApproval } from '@/crypto/screens/recipientsReview'
import { Button } from '@/look/controls/Button'
import { Notice } from '@/look/controls/Notice'
import './screens.css'

/** The question at the door of a cabin, asked inside: about people who came later. */
export function RoomEncryptionReview({ room }: { room: string }) {
  const account = useSession((session) => bareJid(session.jid))
  const guests = useCabinGuests(account, room)
  const { pending, review, show, hide, approve } = useRecipientsApproval(account, room, '')
  if (!account || !pending) return null

  function allow(): void {
    const failure = approve()
    if (failure === 'changed') {
      hide()
      showToast('Участники изменились. Проверьте список ещё раз.')
    }
    if (failure === 'not saved') showToast('Не удалось сохранить проверенный список – отправка остаётся защищённой')
  }

  return (
    <Notice
      tone="warn"
      icon="lock"
      label="Проверка участников"
      title={guests}
      action={
        review ? (
          <>
            <Button kind="filled" onClick={allow}>
              Разрешить этим участникам
            </Button>
            <Button onClick={hide}>Закрыть</Button>
          </>
        ) : (
          <Button onClick={() => show()}>Посмотреть список</Button>
        )
      }
    >
      <p>{HEARD_WHEN_ALLOWED}</p>
      {review && (
        <>
          <ApprovalMembers members={review.members} />
          <p>Подтвердите, если знаете всех людей в списке. Отдельно проверьте их устройства в настройках шифрования.</p>
        </>
      )}
    </Notice>
  )
}
