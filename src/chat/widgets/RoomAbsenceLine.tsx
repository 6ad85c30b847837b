import { useState } from 'react'
import { showToast } from '@/core/notify/toast'
import type { Contact, RoomAbsence } from '@/core/session/contact'
import { Button } from '@/look/controls/Button'
import { Icon } from '@/look/icons/Icon'
import { enterAgain } from '@/xmpp/rooms/bookmarks'
import './widgets.css'

const TEXTS: Record<RoomAbsence, string> = {
  removed: 'Вас убрали из группы.',
  banned: 'Вас заблокировали в этой группе.',
  'members-only': 'В группу пускают только её участников.',
  password: 'Группа закрыта паролем.',
  'nick-taken': 'Вы сейчас не в группе.',
  gone: 'Вы сейчас не в группе.',
  ended: 'Владелец закрыл группу. Переписка остаётся у вас.',
}

/** Says above the composer why nothing leaves, and offers the way back in. */
export function RoomAbsenceLine({ room, reason }: { room: Contact; reason: RoomAbsence }) {
  const [entering, setEntering] = useState(false)

  async function enter(): Promise<void> {
    setEntering(true)
    try {
      await enterAgain(room)
    } catch {
      showToast('Не удалось войти в группу. Проверьте связь и попробуйте ещё раз.')
    } finally {
      setEntering(false)
    }
  }

  return (
    <div className="composer-gate" role="status">
      <Icon name="warning" size={18} />
      <span>{TEXTS[reason]}</span>
      {reason !== 'ended' && (
        <Button busy={entering} disabled={entering} onClick={() => void enter()}>
          Войти снова
        </Button>
      )}
    </div>
  )
}
