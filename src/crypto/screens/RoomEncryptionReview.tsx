import { useState } from 'react'
import { bareJid, isCabinRoom } from '@/core/jid'
import { showToast } from '@/core/notify/toast'
import { useSession } from '@/core/session/sessionStore'
import { ApprovalMembers } from '@/crypto/screens/GroupOmemoApprovalDialog'
import {
  groupRecipientsReview,
  HEARD_WHEN_ALLOWED,
  type RecipientsReview,
  sameMembers,
  useCabinGuests,
  useHaste,
  useLeftOut,
  usePendingRecipients,
  useReviewPause,
  withAllowed,
} from '@/crypto/screens/recipientsReview'
import { addRoomRecipient, saveRoomRecipients } from '@/crypto/trust/roomRecipients'
import { Button } from '@/look/controls/Button'
import { Notice } from '@/look/controls/Notice'
import './screens.css'

/** The same question as the group's dialog, asked inside the page: for channels and cabins. */
export function RoomEncryptionReview({ room }: { room: string }) {
  const account = useSession((session) => bareJid(session.jid))
  const pending = usePendingRecipients(account, room)
  const leftOut = useLeftOut(account, room)
  const [review, setReview] = useState<RecipientsReview>()
  const guests = useCabinGuests(account, room)
  const isHasty = useHaste()
  if (!pending && review) setReview(undefined)
  useReviewPause(room, review !== undefined)
  if (!account || !pending) return null

  const inCabin = isCabinRoom(room)
  const reason = leftOut
    ? `Вас пока не читают: ${leftOut}`
    : 'Шифрование на этом устройстве ждёт вашего подтверждения. Сервер сам не может добавить получателя ключей.'

  const warnUnsaved = () => showToast('Не удалось сохранить проверенный список – отправка остаётся защищённой')

  function approveOne(jid: string): void {
    try {
      addRoomRecipient(account, room, jid)
      setReview((shown) => shown && withAllowed(shown, jid))
    } catch {
      warnUnsaved()
    }
  }

  function approve(shown: RecipientsReview): void {
    if (isHasty()) return
    setReview(undefined)
    const current = groupRecipientsReview(account, room)
    if (!sameMembers(current, shown)) return showToast('Участники изменились. Проверьте список ещё раз.')
    try {
      saveRoomRecipients(account, room, current.ids)
    } catch {
      setReview(shown)
      warnUnsaved()
    }
  }

  return (
    <Notice
      tone="warn"
      icon="lock"
      label="Проверка участников"
      title={inCabin ? guests : 'Проверьте участников защищённой комнаты'}
      action={
        review ? (
          <>
            <Button kind="filled" onClick={() => approve(review)}>
              Разрешить этим участникам
            </Button>
            <Button onClick={() => setReview(undefined)}>Закрыть</Button>
          </>
        ) : (
          <Button onClick={() => setReview(groupRecipientsReview(account, room))}>Посмотреть список</Button>
        )
      }
    >
      <p>{inCabin ? HEARD_WHEN_ALLOWED : reason}</p>
      {review && (
        <>
          <ApprovalMembers members={review.members} onApprove={inCabin ? undefined : approveOne} />
          <p>Подтвердите, если знаете всех людей в списке. Отдельно проверьте их устройства в настройках шифрования.</p>
        </>
      )}
    </Notice>
  )
}
