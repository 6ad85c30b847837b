import { countOf } from '@/core/countOf'
import { bareJid } from '@/core/jid'
import { type Contact, isRoom } from '@/core/session/contact'
import type { ConnectionState } from '@/core/session/sessionState'

const WITHOUT_LINE: Partial<Record<ConnectionState, string>> = {
  reconnecting: 'Переподключение…',
  connecting: 'Соединение…',
}

/** How many read the user in a room without being there. The number comes early, or a phone cuts it off. */
function readersAlsoAway({ mucOccupantJids = {} }: Contact, allowed: ReadonlySet<string>): string {
  const present = new Set(Object.values(mucOccupantJids).map(bareJid))
  const away = [...allowed].filter((jid) => !present.has(jid)).length
  return away > 0 ? ` · ещё ${countOf(away, 'читает', 'читают', 'читают')}` : ''
}

interface ChatAround {
  saved: boolean
  conn: ConnectionState
  /** Of a room: whom the user lets read there. */
  allowed: ReadonlySet<string>
  /** Of a room: whom he keeps from reading there, by name. */
  refused: string
}

/** What stands under the name at the head of a chat. */
export function chatStatus(contact: Contact, name: string, { saved, conn, allowed, refused }: ChatAround): string {
  if (saved) return 'Заметки для себя'
  // Whatever was known of the others may be long over.
  if (conn !== 'online') return WITHOUT_LINE[conn] ?? 'Нет связи'
  if (isRoom(contact)) {
    const { subject, mucOccupants, mucAbsence } = contact
    if (mucAbsence === 'ended') return 'Группа закрыта'
    const others = readersAlsoAway(contact, allowed)
    const title = subject && subject !== name ? subject : ''
    if (title && !others && !refused) return title
    // Whom one waits for in vain comes first, then who reads: a phone cuts off the rest.
    const unread = refused && `вас не читают: ${refused}`
    return [unread, `${mucOccupants?.length ?? 0} в группе${others}`, title].filter(Boolean).join(' · ')
  }
  if (contact.chatState === 'composing') return 'печатает…'
  if (contact.chatState === 'paused') return 'набирал текст'
  return contact.resources?.length ? 'в сети' : 'не в сети'
}
