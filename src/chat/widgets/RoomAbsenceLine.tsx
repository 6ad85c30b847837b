import { useState } from 'react'
import { showToast } from '@/core/notify/toast'
import { platformBridge } from '@/core/platform/bridgeTypes'
import type { Contact, RoomAbsence } from '@/core/session/contact'
import { messagesWith } from '@/core/session/storedMessages'
import { Button } from '@/look/controls/Button'
import { Icon } from '@/look/icons/Icon'
import { enterAgain } from '@/xmpp/rooms/bookmarks'
import { forgetLasting } from '@/xmpp/rooms/lastingRooms'
import './widgets.css'

const TEXTS: Record<RoomAbsence, string> = {
  removed: 'Вас убрали из группы.',
  banned: 'Вас заблокировали в этой группе.',
  'members-only': 'В группу пускают только её участников.',
  password: 'Группа закрыта паролем.',
  'nick-taken': 'Вы сейчас не в группе.',
  gone: 'Вы сейчас не в группе.',
  ended: 'Владелец закрыл группу.',
  missing: 'На сервере этой группы больше нет.',
}

/** Its archive went with the group: a browser that keeps no history of its own shows the texts only this once. */
function whatIsLeft(room: string): string {
  if (platformBridge()?.historyPut) return ' Переписка остаётся у вас.'
  return messagesWith(room).length > 0 ? ' Переписка видна здесь, пока вы не закроете страницу.' : ''
}

/** Says above the composer why nothing leaves, and offers the way back in. */
export function RoomAbsenceLine({ room, reason }: { room: Contact; reason: RoomAbsence }) {
  const [entering, setEntering] = useState(false)
  const isMissing = reason === 'missing'

  async function enter(): Promise<void> {
    setEntering(true)
    if (isMissing) forgetLasting(room.jid)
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
      <span>{TEXTS[reason] + (reason === 'ended' || isMissing ? whatIsLeft(room.jid) : '')}</span>
      {reason !== 'ended' && (
        <Button busy={entering} disabled={entering} onClick={() => void enter()}>
          {isMissing ? 'Создать заново' : 'Войти снова'}
        </Button>
      )}
    </div>
  )
}
