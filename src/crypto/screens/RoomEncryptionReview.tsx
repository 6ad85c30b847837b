import { useState } from 'react'
import { bareJid } from '@/core/jid'
import { showToast } from '@/core/notify/toast'
import { useSession } from '@/core/session/sessionStore'
import {
  groupRecipientsReview,
  type RecipientsReview,
  sameMembers,
  usePendingRecipients,
} from '@/crypto/screens/recipientsReview'
import { saveRoomRecipients } from '@/crypto/trust/roomRecipients'
import { Button } from '@/look/controls/Button'
import { Notice } from '@/look/controls/Notice'
import './screens.css'

/** The same question as the group's dialog, asked inside the page: for channels and cabins. */
export function RoomEncryptionReview({ room }: { room: string }) {
  const account = useSession((session) => bareJid(session.jid))
  const pending = usePendingRecipients(account, room)
  const [review, setReview] = useState<RecipientsReview>()
  if (!account || !pending) return null

  function approve(shown: RecipientsReview): void {
    setReview(undefined)
    const current = groupRecipientsReview(account, room)
    if (!sameMembers(current, shown)) return showToast('Участники изменились. Проверьте список ещё раз.')
    try {
      saveRoomRecipients(account, room, current.ids)
    } catch {
      setReview(shown)
      showToast('Не удалось сохранить проверенный список – отправка остаётся защищённой')
    }
  }

  return (
    <Notice
      tone="warn"
      icon="lock"
      label="Проверка участников"
      title="Проверьте участников защищённой комнаты"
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
      <p>Шифрование на этом устройстве ждёт вашего подтверждения. Сервер сам не может добавить получателя ключей.</p>
      {review && (
        <>
          <ul className="approval-members">
            {review.members.map(({ jid, name }) => (
              <li key={jid}>
                <span>{name}</span>
                {name !== jid && <small>{jid}</small>}
              </li>
            ))}
          </ul>
          <p>Подтвердите, если знаете всех людей в списке. Отдельно проверьте их устройства в настройках шифрования.</p>
        </>
      )}
    </Notice>
  )
}
